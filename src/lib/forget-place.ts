import { forgetPlaceInMarkup, forgetPlaceInNotes } from './place-notes';

// A picture's notes come in two kinds, the camera's own ("Exif") and a text ("XMP"), and each kind of
// file keeps them elsewhere. All else of it stays as it is.

const PNG = '\x89PNG\r\n\x1a\n';
/** Texts of a PNG in which programs hide either kind, packed or in digits. */
const HIDDEN_NOTES = /^(XML:com\.adobe\.xmp\0|Raw profile type (exif|APP1|xmp))/i;
/** A kind of part that no program knows, and that all may skip. */
const UNKNOWN_PART = 'blAn';

/** Blanks out where a JPEG, PNG or WebP was taken, in place. */
export function forgetPlace(file: Uint8Array): void {
  const view = new DataView(file.buffer, file.byteOffset, file.length);
  try {
    if (view.getUint16(0) === 0xffd8) cleanJpeg(file, view);
    else if (textAt(file, 0, 8) === PNG) cleanPng(file, view);
    else if (textAt(file, 0, 4) === 'RIFF' && textAt(file, 8, 4) === 'WEBP') cleanWebP(file, view);
  } catch {
    // It ends too early: nobody else reads what follows either.
  }
}

function cleanJpeg(file: Uint8Array, view: DataView): void {
  // The notes come before the picture.
  for (let start = 2; view.getUint16(start) !== 0xffda; ) {
    const end = start + 2 + view.getUint16(start + 2);
    const part = file.subarray(start + 4, end);
    if (view.getUint16(start) === 0xffe1) {
      if (textAt(part, 0, 4) === 'Exif') forgetPlaceInNotes(part.subarray(6));
      else forgetPlaceInMarkup(part.subarray(part.indexOf(0) + 1));
    }
    start = end;
  }
}

/** Each part ends with a sum, without which some programs refuse the whole picture. */
function cleanPng(file: Uint8Array, view: DataView): void {
  for (let start = PNG.length; start < file.length; ) {
    const length = view.getUint32(start);
    const kind = textAt(file, start + 4, 4);
    const part = file.subarray(start + 8, start + 8 + length);
    const isText = kind === 'iTXt' || kind === 'tEXt' || kind === 'zTXt';
    if (kind === 'eXIf') forgetPlaceInNotes(part);
    if (isText && HIDDEN_NOTES.test(textAt(part, 0, 40))) {
      part.fill(0);
      for (const [index, letter] of [...UNKNOWN_PART].entries()) {
        file[start + 4 + index] = letter.charCodeAt(0);
      }
    }
    if (kind === 'eXIf' || isText) {
      view.setUint32(start + 8 + length, sumOf(file.subarray(start + 4, start + 8 + length)));
    }
    start += 12 + length;
  }
}

function cleanWebP(file: Uint8Array, view: DataView): void {
  for (let start = 12; start < file.length; ) {
    const kind = textAt(file, start, 4);
    const length = view.getUint32(start + 4, true);
    const part = file.subarray(start + 8, start + 8 + length);
    // Some programs put the beginning of a JPEG's before it.
    if (kind === 'EXIF')
      forgetPlaceInNotes(textAt(part, 0, 4) === 'Exif' ? part.subarray(6) : part);
    if (kind === 'XMP ') forgetPlaceInMarkup(part);
    start += 8 + length + (length % 2);
  }
}

const textAt = (bytes: Uint8Array, start: number, length: number): string =>
  String.fromCharCode(...bytes.subarray(start, start + length));

/** CRC-32, bit by bit: notes are short. */
function sumOf(bytes: Uint8Array): number {
  let sum = 0xffffffff;
  for (const byte of bytes) {
    sum ^= byte;
    for (let bit = 0; bit < 8; bit += 1) sum = (sum >>> 1) ^ (sum & 1 ? 0xedb88320 : 0);
  }
  return ~sum >>> 0;
}
