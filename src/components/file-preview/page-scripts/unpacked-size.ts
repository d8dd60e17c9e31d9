import JSZip from 'jszip';

/** All parts of a document together. */
const MAX_BYTES = 256 * 1024 * 1024;
/** Each becomes some objects, which take a hundred times its bytes. A thousand pages have as many. */
const MAX_TAGS = 500_000;

const OPENING = '<'.charCodeAt(0);
const CLOSING = '/'.charCodeAt(0);

/** The package's own types leave this out. */
interface Part {
  internalStream(type: 'uint8array'): JSZip.JSZipStreamHelper<Uint8Array>;
}

/**
 * Fails for a document that would fill the phone's memory: a megabyte may hold a thousand. What it
 * states of its sizes counts for nothing.
 */
export async function limitUnpackedSize(
  document: Uint8Array,
  { maxBytes = MAX_BYTES, maxTags = MAX_TAGS } = {},
): Promise<void> {
  // Older formats aren't packed, and a damaged file is the reader's to refuse.
  const { files } = await JSZip.loadAsync(document).catch(() => ({ files: {} }));
  let bytes = 0;
  let tags = 0;
  for (const part of Object.values(files)) {
    const stream = (part as unknown as Part).internalStream('uint8array');
    let isText: boolean | undefined;
    await new Promise<unknown>((resolve, reject) => {
      stream
        .on('data', (piece) => {
          bytes += piece.length;
          // In films and pictures, many bytes look like one.
          isText ??= beginsAsMarkup(piece[0]);
          if (isText) tags += tagsIn(piece);
          if (bytes <= maxBytes && tags <= maxTags) return;
          stream.pause();
          reject(new Error('The document is too large'));
        })
        .on('error', resolve)
        .on('end', () => resolve(undefined))
        .resume();
    });
  }
}

/** With a tag, a blank or the mark of UTF-8. */
export const beginsAsMarkup = (byte = 0): boolean => [0x3c, 0x20, 9, 10, 13, 0xef].includes(byte);

function tagsIn(piece: Uint8Array): number {
  let tags = 0;
  for (let at = piece.indexOf(OPENING); at >= 0; at = piece.indexOf(OPENING, at + 1)) {
    if (piece[at + 1] !== CLOSING) tags += 1;
  }
  return tags;
}
