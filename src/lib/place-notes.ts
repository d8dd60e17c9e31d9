const GPS = 0x8825;

/** Of a value, by the number of its type. */
const VALUE_BYTES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8];

/** The last of the details that a place can have. */
const LAST_DETAIL = 0x1f;

/** How the names of its members call a place. */
const PLACE = /gps|latitude|longitude|location|city|country|state/i;

const BLANK = 0x20;

/** Blanks out the place in a camera's notes, in place. Damaged ones stay: nobody else reads them either. */
export function forgetPlaceInNotes(notes: Uint8Array): void {
  try {
    blankPlace(notes);
  } catch {
    // They end too early.
  }
}

/** Blanks out a text that tells a place, in any of a dozen spellings. */
export function forgetPlaceInMarkup(text: Uint8Array): void {
  if (PLACE.test(new TextDecoder('latin1').decode(text))) text.fill(BLANK);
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
