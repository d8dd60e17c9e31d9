import { forgetPlaceInMarkup, forgetPlaceInNotes } from './place-notes';

// This file removes from a picture where it was taken. That can be in the camera's own metadata
// ("Exif") and in a text ("XMP"), which each file format stores in another way.

const PNG = '\x89PNG\r\n\x1a\n';
/**
 * Matches the beginning of PNG text chunks with Exif or XMP data. The data may be compressed or
 * written as hex digits, so the whole chunk is cleared.
 */
const HIDDEN_NOTES = /^(XML:com\.adobe\.xmp\0|Raw profile type (exif|APP1|xmp))/i;
/**
 * The type that a PNG's text chunks get after their metadata was overwritten. No program knows this
 * type, so all of them skip the chunk.
 */
const UNKNOWN_PART = 'blAn';

/**
 * No picture has as many Exif or XMP data. Without a limit, a crafted one could block the app for
 * minutes.
 */
const MOST_STARTS = 20;

/** Removes the location from a picture by overwriting it in `file`. */
export function forgetPlace(file: Uint8Array): void {
  const view = new DataView(file.buffer, file.byteOffset, file.length);
  try {
    if (view.getUint16(0) === 0xffd8) cleanJpeg(file, view);
    else if (textAt(file, 0, 8) === PNG) cleanPng(file, view);
    else if (textAt(file, 0, 4) === 'RIFF' && textAt(file, 8, 4) === 'WEBP') cleanWebP(file, view);
    else cleanAnywhere(file);
  } catch {
    // The file isn't built as expected, but other programs may still find the location in it.
    cleanAnywhere(file);
  }
}

function cleanJpeg(file: Uint8Array, view: DataView): void {
  // The metadata comes before the picture, which begins with the marker 0xffda.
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

/**
 * Removes the location from a PNG. Each changed chunk gets a new checksum, because some programs
 * refuse a picture with a wrong one.
 */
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
    // Some programs write the Exif data of a WebP file as in a JPEG, where it begins with "Exif".
    if (kind === 'EXIF')
      forgetPlaceInNotes(textAt(part, 0, 4) === 'Exif' ? part.subarray(6) : part);
    if (kind === 'XMP ') forgetPlaceInMarkup(part);
    start += 8 + length + (length % 2);
  }
}

/**
 * Removes the location from a file of another format, such as HEIC or a camera's raw data. Exif and
 * XMP data are found there by how they begin.
 */
function cleanAnywhere(file: Uint8Array): void {
  for (const start of [...startsOf('II*\0', file), ...startsOf('MM\0*', file)]) {
    forgetPlaceInNotes(file.subarray(start));
  }
  const ends = startsOf('</x:xmpmeta>', file);
  for (const start of startsOf('<x:xmpmeta', file)) {
    const end = ends.find((other) => other > start);
    if (end) forgetPlaceInMarkup(file.subarray(start, end));
  }
}

/** The first positions in a file at which a text begins. */
function startsOf(text: string, file: Uint8Array): number[] {
  const bytes = Array.from(text, (letter) => letter.charCodeAt(0));
  const [first = 0] = bytes;
  const starts: number[] = [];
  for (let at = file.indexOf(first); at >= 0; at = file.indexOf(first, at + 1)) {
    if (bytes.every((byte, index) => file[at + index] === byte)) starts.push(at);
    if (starts.length === MOST_STARTS) break;
  }
  return starts;
}

const textAt = (bytes: Uint8Array, start: number, length: number): string =>
  String.fromCharCode(...bytes.subarray(start, start + length));

/** Computes CRC-32 bit by bit, which is fast enough for short metadata. */
function sumOf(bytes: Uint8Array): number {
  let sum = 0xffffffff;
  for (const byte of bytes) {
    sum ^= byte;
    for (let bit = 0; bit < 8; bit += 1) sum = (sum >>> 1) ^ (sum & 1 ? 0xedb88320 : 0);
  }
  return ~sum >>> 0;
}
