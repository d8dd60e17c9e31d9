/** A small file can hold more than a phone's memory. No camera makes larger pictures. */
const MOST_PIXELS = 200_000_000;

/** What may stand before the first tag of a text, whatever its encoding. */
const BLANK: ReadonlySet<number> = new Set([0, 9, 10, 13, 32, 0xef, 0xbb, 0xbf, 0xfe, 0xff]);

interface Size {
  width: number;
  height: number;
}

/**
 * As a PNG, JPEG or WebP says it, without drawing it. Null for anything else, and for what would
 * be read here in another way than by those who draw it.
 */
export function pictureSize(file: Uint8Array): Size | null {
  try {
    const view = new DataView(file.buffer, file.byteOffset, file.length);
    return sizeOfPng(view) ?? sizeOfWebP(view) ?? sizeOfJpeg(view);
  } catch {
    // It ends too early.
    return null;
  }
}

/**
 * Whether a phone can draw the file without coming to an end. Phones also draw what consists of lines, and
 * a few of these can repeat each other a billion times.
 */
export function isHarmlessPicture(file: Uint8Array): boolean {
  const view = new DataView(file.buffer, file.byteOffset, file.length);
  const size = pictureSize(file) ?? sizeOfGif(view);
  return size ? size.width * size.height <= MOST_PIXELS : !isDrawing(file, view);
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

/** The segment that holds the size comes after others, such as the camera's notes. */
function sizeOfJpeg(view: DataView): Size | null {
  if (view.getUint16(0) !== 0xffd8) return null;
  let start = 2;
  while (view.getUint8(start) === 0xff) {
    const marker = view.getUint8(start + 1);
    const holdsSize = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (holdsSize) return { width: view.getUint16(start + 7), height: view.getUint16(start + 5) };
    // Any number of these may stand before a marker.
    start += marker === 0xff ? 1 : 2 + view.getUint16(start + 2);
  }
  return null;
}

const sizeOfGif = (view: DataView): Size | null =>
  view.byteLength >= 10 && textAt(view, 0, 4) === 'GIF8'
    ? { width: view.getUint16(6, true), height: view.getUint16(8, true) }
    : null;

/** A text that begins with a tag, perhaps packed. In photos of some phones a length stands in its place. */
function isDrawing(file: Uint8Array, view: DataView): boolean {
  if (file.length < 8 || textAt(view, 4, 4) === 'ftyp') return false;
  const isPacked = file[0] === 0x1f && file[1] === 0x8b;
  return isPacked || file.find((byte) => !BLANK.has(byte)) === 0x3c;
}
