/**
 * A small file can unpack to more than a phone's memory. Only cameras make pictures this large, and
 * they write JPEG and HEIC.
 */
const MOST_PHOTO_PIXELS = 200_000_000;
/**
 * The limit for all other kinds. They unpack to some 300 MB within a second or two, films to twice
 * that. A finely scanned page has 35 million pixels.
 */
const MOST_PIXELS = 50_000_000;

/**
 * Bytes that may precede the first tag of an SVG file in any encoding: blanks and byte-order marks.
 */
const BLANK: ReadonlySet<number> = new Set([0, 9, 10, 13, 32, 0xef, 0xbb, 0xbf, 0xfe, 0xff]);

interface Size {
  width: number;
  height: number;
}

/**
 * Reads the size from the header of a PNG, JPEG or WebP, without decoding the picture. `null` for
 * other files and for damaged ones.
 */
export function pictureSize(file: Uint8Array): Size | null {
  try {
    const view = new DataView(file.buffer, file.byteOffset, file.length);
    return sizeOfPng(view) ?? sizeOfWebP(view) ?? sizeOfJpeg(view);
  } catch {
    // The file is incomplete.
    return null;
  }
}

/**
 * False if drawing the file could crash or block a phone: if it has too many pixels, or is a vector
 * graphic, in which a few lines can repeat each other a billion times.
 */
export function isHarmlessPicture(file: Uint8Array): boolean {
  const view = new DataView(file.buffer, file.byteOffset, file.length);
  const pixels = pixelsOf(file, view);
  if (!pixels) return !isDrawing(file, view);
  return pixels <= (isPhoto(view) ? MOST_PHOTO_PIXELS : MOST_PIXELS);
}

/** Whether the picture has more pixels than any but a photo may have. */
export const isHugePhoto = (file: Uint8Array): boolean =>
  pixelsOf(file, new DataView(file.buffer, file.byteOffset, file.length)) > MOST_PIXELS;

/** 0 if the file doesn't tell its size. */
function pixelsOf(file: Uint8Array, view: DataView): number {
  const size = pictureSize(file) ?? sizeOfGif(view) ?? sizeOfBitmap(view) ?? sizeOfHeic(file, view);
  return size ? size.width * size.height : 0;
}

/** "avif" and "avis", as numbers. */
const AVIF = [0x61766966, 0x61766973];

/** Whether the file is a JPEG or HEIC. AVIF looks like HEIC, but names itself in its first part. */
function isPhoto(view: DataView): boolean {
  if (view.getUint16(0) === 0xffd8) return true;
  if (textAt(view, 4, 4) !== 'ftyp') return false;
  const told = view.getUint32(0);
  const end = Math.min(told < 8 ? view.byteLength : told, view.byteLength);
  for (let at = 8; at + 4 <= end; at += 4) {
    if (AVIF.includes(view.getUint32(at))) return false;
  }
  return true;
}

const textAt = (view: DataView, start: number, length: number): string =>
  String.fromCharCode(...new Uint8Array(view.buffer, view.byteOffset + start, length));

const sizeOfPng = (view: DataView): Size | null =>
  textAt(view, 0, 4) === '\x89PNG' && textAt(view, 12, 4) === 'IHDR'
    ? { width: view.getUint32(16), height: view.getUint32(20) }
    : null;

function sizeOfWebP(view: DataView): Size | null {
  if (textAt(view, 0, 4) !== 'RIFF' || textAt(view, 8, 4) !== 'WEBP') return null;
  switch (textAt(view, 12, 4)) {
    case 'VP8X': {
      const side = (start: number) => (view.getUint32(start, true) & 0xffffff) + 1;
      return { width: side(24), height: side(27) };
    }
    case 'VP8L': {
      const bits = view.getUint32(21, true);
      return { width: (bits & 0x3fff) + 1, height: ((bits >> 14) & 0x3fff) + 1 };
    }
    default:
      return {
        width: view.getUint16(26, true) & 0x3fff,
        height: view.getUint16(28, true) & 0x3fff,
      };
  }
}

/**
 * In a JPEG, other segments such as the camera's metadata come before the one with the size. Each
 * begins with 0xff and a marker. Decoders skip whatever else stands between two segments.
 */
function sizeOfJpeg(view: DataView): Size | null {
  if (view.getUint16(0) !== 0xffd8) return null;
  for (let start = 2; ; start += 1) {
    const marker = view.getUint8(start) === 0xff ? view.getUint8(start + 1) : 0;
    if (marker === 0xd9 || marker === 0xda) return null;
    const holdsSize = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (holdsSize) return { width: view.getUint16(start + 7), height: view.getUint16(start + 5) };
    const isAlone = marker <= 1 || (marker >= 0xd0 && marker <= 0xd7) || marker === 0xff;
    if (!isAlone) start += 1 + view.getUint16(start + 2);
  }
}

/**
 * Browsers make the picture as large as its first frame, even if the header names a smaller size.
 * They cut later frames to that size. In a PNG or WebP no frame can exceed the header's size.
 */
function sizeOfGif(view: DataView): Size | null {
  if (view.byteLength < 10 || textAt(view, 0, 4) !== 'GIF8') return null;
  const told = { width: view.getUint16(6, true), height: view.getUint16(8, true) };
  try {
    const colors = view.getUint8(10);
    let at = 13 + (colors & 0x80 ? 3 << ((colors & 7) + 1) : 0);
    // Extensions come before the frame. Each is a list of blocks that ends with an empty one.
    while (view.getUint8(at) === 0x21) {
      for (at += 2; view.getUint8(at) > 0; ) at += 1 + view.getUint8(at);
      at += 1;
    }
    if (view.getUint8(at) !== 0x2c) return told;
    const end = (start: number) => view.getUint16(start, true) + view.getUint16(start + 4, true);
    return {
      width: Math.max(told.width, end(at + 1)),
      height: Math.max(told.height, end(at + 3)),
    };
  } catch {
    // The file ends before its first frame.
    return told;
  }
}

function sizeOfBitmap(view: DataView): Size | null {
  if (view.byteLength < 26 || textAt(view, 0, 2) !== 'BM') return null;
  // Old bitmaps have a header of 12 bytes, with two bytes instead of four for each number.
  return view.getUint32(14, true) === 12
    ? { width: view.getUint16(18, true), height: view.getUint16(20, true) }
    : // In newer bitmaps the height may be negative: the rows then begin at the top.
      { width: view.getInt32(18, true), height: Math.abs(view.getInt32(22, true)) };
}

/** "ispe" and four zeros. They precede each size in a HEIC or AVIF picture. */
const SIZE_MARK = [0x69, 0x73, 0x70, 0x65, 0, 0, 0, 0];

/** The largest size in the file, because the parts of a photo have sizes of their own. */
function sizeOfHeic(file: Uint8Array, view: DataView): Size | null {
  if (file.length < 8 || textAt(view, 4, 4) !== 'ftyp') return null;
  let largest: Size | null = null;
  for (let at = file.indexOf(0x69); at >= 0; at = file.indexOf(0x69, at + 1)) {
    const isSize = at + 16 <= file.length && SIZE_MARK.every((byte, n) => file[at + n] === byte);
    if (!isSize) continue;
    const size = { width: view.getUint32(at + 8), height: view.getUint32(at + 12) };
    if (!largest || size.width * size.height > largest.width * largest.height) largest = size;
  }
  return largest;
}

/**
 * Whether the file is a vector graphic: a text that begins with a tag, possibly compressed. HEIC
 * photos could look similar, but have "ftyp" at the fifth byte.
 */
function isDrawing(file: Uint8Array, view: DataView): boolean {
  if (file.length < 8 || textAt(view, 4, 4) === 'ftyp') return false;
  const isPacked = file[0] === 0x1f && file[1] === 0x8b;
  return isPacked || file.find((byte) => !BLANK.has(byte)) === 0x3c;
}
