const MIB = 1024 * 1024;

/** Media sent as one object: pictures, voice clips, and what is neither a video nor a file. */
export const FILE_MAX_BYTES = 25 * MIB;

/** Files sent in chunks. */
export const FILE_TRANSFER_MAX_BYTES = 100 * MIB;

export const VIDEO_MAX_BYTES = 100 * MIB;

/** Pictures and videos in one message. */
export const ALBUM_MAX = 9;

/** Of the text below them, in UTF-16 units. */
export const CAPTION_MAX_LEN = 1000;

/** Files are cut into chunks of exactly this size. */
export const MEDIA_CHUNK_BYTES = 8 * MIB;

/** Chunks of videos may be smaller. */
export const VIDEO_CHUNK_BYTES = 8 * MIB;

export const ALBUM_UPLOAD_CONCURRENCY = 2;
export const ALBUM_DOWNLOAD_CONCURRENCY = 2;

/** A video that brings no new bytes for this long has failed. */
export const VIDEO_DOWNLOAD_IDLE_TIMEOUT_MS = 30_000;
