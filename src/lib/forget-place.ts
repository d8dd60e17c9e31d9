const GPS = 0x8825;

/** Of a value, by the number of its type. */
const VALUE_BYTES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8];

/** The last of the details that a place can have. */
const LAST_DETAIL = 0x1f;

/** Blanks out where a JPEG was taken, in place. All else of the file stays as it is. */
export function forgetPlace(file: Uint8Array): void {
  try {
    const view = new DataView(file.buffer, file.byteOffset, file.length);
    if (view.getUint16(0) !== 0xffd8) return;
    // The camera's notes come before the picture.
    for (let start = 2; view.getUint16(start) >> 4 === 0xffe; ) {
      const end = start + 2 + view.getUint16(start + 2);
      if (view.getUint32(start + 4) === 0x45786966) blankPlace(file.subarray(start + 10, end));
      start = end;
    }
  } catch {
    // It ends too early: nobody else reads these notes either.
  }
}

/** The notes are lists of entries with 12 bytes each, and larger values stand elsewhere. */
function blankPlace(notes: Uint8Array): void {
  const view = new DataView(notes.buffer, notes.byteOffset, notes.length);
  const isLittle = view.getUint16(0) === 0x4949;
  const entriesAt = (list: number) =>
    Array.from({ length: view.getUint16(list, isLittle) }, (_, index) => list + 2 + index * 12);

  for (const entry of entriesAt(view.getUint32(4, isLittle))) {
    if (view.getUint16(entry, isLittle) !== GPS) continue;
    const place = view.getUint32(entry + 8, isLittle);
    // Programs that move the list without its address leave that of something else.
    if (view.getUint16(place + 2, isLittle) > LAST_DETAIL) continue;
    const details = entriesAt(place);
    const values = details.map((detail) => {
      const bytes = VALUE_BYTES[view.getUint16(detail + 2, isLittle)] ?? 0;
      const length = bytes * view.getUint32(detail + 4, isLittle);
      return { start: view.getUint32(detail + 8, isLittle), length };
    });
    for (const { start, length } of values) if (length > 4) notes.fill(0, start, start + length);
    notes.fill(0, place, place + 2 + details.length * 12);
  }
}
