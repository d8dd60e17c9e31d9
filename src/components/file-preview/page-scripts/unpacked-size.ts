import JSZip from 'jszip';

/** The largest size of a whole document when unpacked. */
const MAX_BYTES = 256 * 1024 * 1024;
/**
 * Largest number of XML tags; a document of a thousand pages has about as many. Each tag becomes
 * several objects, which take a hundred times its size.
 */
const MAX_TAGS = 500_000;

const OPENING = '<'.charCodeAt(0);
const CLOSING = '/'.charCodeAt(0);
/** Zip files start with "PK". */
const ZIP_START = [0x50, 0x4b];

/**
 * A file in the zip. `internalStream`, which unpacks it piece by piece, is missing in the types of
 * JSZip.
 */
interface Part {
  internalStream(type: 'uint8array'): JSZip.JSZipStreamHelper<Uint8Array>;
}

/**
 * Throws if a document would fill the phone's memory when unpacked: one megabyte can contain a
 * thousand. The sizes stated in the file are ignored, because they can be false.
 */
export async function limitUnpackedSize(
  document: Uint8Array,
  { maxBytes = MAX_BYTES, maxTags = MAX_TAGS } = {},
): Promise<void> {
  const zip = await openZip(document);
  let bytes = 0;
  let tags = 0;
  for (const part of Object.values(zip?.files ?? {})) {
    const stream = (part as unknown as Part).internalStream('uint8array');
    let isText: boolean | undefined;
    await new Promise<unknown>((resolve, reject) => {
      stream
        .on('data', (piece) => {
          bytes += piece.length;
          // Tags are only counted in text, because videos and pictures contain many bytes that look
          // like tags.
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

/**
 * Opens a document as a zip file. Returns `undefined` for older formats, which aren't zip files.
 * Throws for a zip file that JSZip can't read: its unpacked size can't be checked, but the library
 * that reads workbooks may still unpack it.
 */
export async function openZip(document: Uint8Array): Promise<JSZip | undefined> {
  try {
    return await JSZip.loadAsync(document);
  } catch (error) {
    if (ZIP_START.every((byte, at) => document[at] === byte)) throw error;
  }
}

/** Whether a file starts like XML: with a tag, a space or the UTF-8 byte order mark. */
export const beginsAsMarkup = (byte = 0): boolean => [0x3c, 0x20, 9, 10, 13, 0xef].includes(byte);

function tagsIn(piece: Uint8Array): number {
  let tags = 0;
  for (let at = piece.indexOf(OPENING); at >= 0; at = piece.indexOf(OPENING, at + 1)) {
    if (piece[at + 1] !== CLOSING) tags += 1;
  }
  return tags;
}
