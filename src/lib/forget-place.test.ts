import { crc32 } from 'node:zlib';
import { expect, test, vi } from 'vitest';
import { forgetPlace } from './forget-place';

/** Knows only UTF-8, like the one of phones. */
class Utf8Decoder extends TextDecoder {
  constructor(encoding = 'utf-8') {
    if (encoding !== 'utf-8') throw new RangeError(encoding);
    super();
  }
}
vi.stubGlobal('TextDecoder', Utf8Decoder);

/** A rotated photo that contains its location: a latitude of 48° 51′ 24″ north. */
function photo(isLittle: boolean): Uint8Array {
  const notes = new DataView(new ArrayBuffer(92));
  notes.setUint16(0, isLittle ? 0x4949 : 0x4d4d);
  notes.setUint16(2, 42, isLittle);
  notes.setUint32(4, 8, isLittle);
  const list = (
    start: number,
    entries: [tag: number, type: number, count: number, value: number][],
  ) => {
    notes.setUint16(start, entries.length, isLittle);
    for (const [index, [tag, type, count, value]] of entries.entries()) {
      const entry = start + 2 + index * 12;
      notes.setUint16(entry, tag, isLittle);
      notes.setUint16(entry + 2, type, isLittle);
      notes.setUint32(entry + 4, count, isLittle);
      notes.setUint32(entry + 8, value, isLittle);
    }
  };
  list(8, [
    [0x112, 4, 1, 6],
    [0x8825, 4, 1, 38],
  ]);
  list(38, [
    [1, 2, 2, 0x4e],
    [2, 5, 3, 68],
  ]);
  for (const [index, part] of [48, 1, 51, 1, 24, 1].entries()) {
    notes.setUint32(68 + index * 4, part, isLittle);
  }
  const app0 = [0xff, 0xe0, 0, 4, 1, 2];
  const app1 = [0xff, 0xe1, 0, 2 + 6 + 92, 0x45, 0x78, 0x69, 0x66, 0, 0];
  const picture = [0xff, 0xda, 0, 2, 48, 51, 24];
  return Uint8Array.of(0xff, 0xd8, ...app0, ...app1, ...new Uint8Array(notes.buffer), ...picture);
}

test.each([true, false])('a photo keeps all but its place (little-endian: %s)', (isLittle) => {
  const before = photo(isLittle);
  const after = before.slice();
  forgetPlace(after);
  const notes = 18;
  const place = notes + 38;
  const changed = [...after.keys()].filter((at) => after[at] !== before[at]);
  expect(changed.every((at) => at >= place && at < notes + 92)).toBe(true);
  expect(after.subarray(place, notes + 92).every((byte) => byte === 0)).toBe(true);
});

test('a photo whose place is said to lie where something else does stays turned', () => {
  const before = photo(true);
  // None of these addresses leads to a list of location data. The metadata has 92 bytes, and its
  // first list, which holds other data, begins at 8.
  for (const address of [0, 8, 9, 200]) {
    const odd = before.with(18 + 8 + 2 + 12 + 8, address);
    const after = odd.slice();
    forgetPlace(after);
    expect(after).toEqual(odd);
  }
});

test('of a damaged photo nothing else is lost, and nothing fails', () => {
  const whole = photo(true);
  for (let at = 0; at < whole.length; at += 1) {
    forgetPlace(whole.slice(0, at));
    forgetPlace(whole.with(at, 0xff));
  }
});

const XMP = '<x:xmpmeta><rdf:Description exif:GPSLatitude="48,12.5N"/></x:xmpmeta>';
/** The metadata of the photo above, without the rest of the file. */
const NOTES = [...photo(true).subarray(18, 110)];
const bytesOf = (...parts: (string | readonly number[])[]) =>
  parts.flatMap((part) => (typeof part === 'string' ? [...Buffer.from(part)] : part));
const uint32 = (value: number, isLittle = false) => {
  const bytes = [24, 16, 8, 0].map((shift) => (value >>> shift) & 0xff);
  return isLittle ? bytes.reverse() : bytes;
};

function png(...parts: [kind: string, content: number[]][]): Uint8Array {
  const chunks = parts.map(([kind, content]) => {
    const body = bytesOf(kind, content);
    return [...uint32(content.length), ...body, ...uint32(crc32(Uint8Array.from(body)))];
  });
  return Uint8Array.of(0x89, ...bytesOf('PNG\r\n\x1a\n'), ...chunks.flat());
}

function webp(...parts: [kind: string, content: number[]][]): Uint8Array {
  const chunks = parts.map(([kind, content]) =>
    bytesOf(kind, uint32(content.length, true), content, content.length % 2 ? [0] : []),
  );
  return Uint8Array.from(bytesOf('RIFF', [0, 0, 0, 0], 'WEBP', ...chunks));
}

const markup = bytesOf('http://ns.adobe.com/xap/1.0/\0', XMP);
const text = bytesOf('XML:com.adobe.xmp\0\0\0\0\0', XMP);
const jpeg = [0xff, 0xd8, 0xff, 0xe1, 0, markup.length + 2, ...markup, 0xff, 0xda, 0, 2, 48, 51];
const heic = bytesOf(uint32(12), 'ftypheic', uint32(6), 'Exif\0\0', NOTES, XMP, [48, 51, 24]);

test.each([
  ['a JPEG with a text', Uint8Array.from(jpeg)],
  ['a PNG', png(['IHDR', [1, 2]], ['eXIf', NOTES], ['iTXt', text], ['IDAT', [48, 51, 24]])],
  ['a WebP', webp(['VP8 ', [48, 51, 24]], ['EXIF', NOTES], ['XMP ', bytesOf(XMP)])],
  ['a HEIC', Uint8Array.from(heic)],
  ['a JPEG with bytes between its parts', Uint8Array.of(0xff, 0xd8, 0xff, ...jpeg.slice(2))],
])('%s tells no place either, and can still be read', (_, file) => {
  const after = file.slice();
  forgetPlace(after);
  const left = Buffer.from(after).toString('latin1');
  expect(left).not.toMatch(/GPS|48,12/);
  // These bytes are the 48 degrees of the latitude.
  expect(left).not.toContain(String.fromCharCode(48, 0, 0, 0, 1, 0, 0, 0));
  expect(after.length).toBe(file.length);
  if (file[0] !== 0x89) return;
  const view = new DataView(after.buffer);
  for (let start = 8; start < after.length; start += 12 + view.getUint32(start)) {
    const end = start + 8 + view.getUint32(start);
    expect(view.getUint32(end)).toBe(crc32(after.subarray(start + 4, end)));
  }
});

test('a picture without a place stays as it is', () => {
  const plain = bytesOf('<x:xmpmeta><rdf:Description hdrgm:Version="1.0"/></x:xmpmeta>');
  for (const file of [webp(['XMP ', plain]), png(['tEXt', bytesOf('Title\0A lake')])]) {
    const after = file.slice();
    forgetPlace(after);
    expect(after).toEqual(file);
  }
});
