import { expect, test } from 'vitest';
import { forgetPlace } from './forget-place';

/** A turned picture with its place: a latitude of 48° 51′ 24″ north. */
function photo(isLittle: boolean): Uint8Array {
  const notes = new DataView(new ArrayBuffer(92));
  notes.setUint16(0, isLittle ? 0x4949 : 0x4d4d);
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
  // Of the 92 bytes of notes, the list with how it is turned begins at 8.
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
  const other = Uint8Array.of(0x89, 0x50, 0x4e, 0x47);
  forgetPlace(other);
  expect(other).toEqual(Uint8Array.of(0x89, 0x50, 0x4e, 0x47));
});
