/** A small file can hold more than a phone's memory. No camera makes larger pictures. */
export const MOST_PIXELS = 200_000_000;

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
