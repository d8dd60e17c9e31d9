const MIB = 1024 * 1024;

/** The limit for pictures and voice clips, which are uploaded in one piece. */
export const FILE_MAX_BYTES = 25 * MIB;

/** The limit for files sent in chunks. */
export const FILE_TRANSFER_MAX_BYTES = 100 * MIB;

export const VIDEO_MAX_BYTES = 100 * MIB;

/** The highest number of pictures and videos in one message. */
export const ALBUM_MAX = 9;

/** The length of the text below media, in UTF-16 units. */
export const CAPTION_MAX_LEN = 1000;

/** The size of a file's chunks. Receivers refuse any other size. */
export const MEDIA_CHUNK_BYTES = 8 * MIB;

/** The largest chunk of a video. Smaller ones are allowed. */
export const VIDEO_CHUNK_BYTES = 8 * MIB;

export const ALBUM_UPLOAD_CONCURRENCY = 2;
export const ALBUM_DOWNLOAD_CONCURRENCY = 2;

/** A download of media fails if no new bytes arrive for this long. */
export const VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS = 30_000;
