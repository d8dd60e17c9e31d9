const GPS = 0x8825;

/** The number of bytes that a value has in Exif data, by the number of its type. */
const VALUE_BYTES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8];

/** The highest id of an entry about the location in a picture's Exif data. */
const LAST_DETAIL = 0x1f;

/** Matches the names of XMP fields that contain a location. */
const PLACE = /gps|latitude|longitude|location|city|country|state/i;

const BLANK = 0x20;

/** Removes the location from Exif data by overwriting it with zeros. */
export function forgetPlaceInNotes(notes: Uint8Array): void {
  try {
    blankPlace(notes);
  } catch {
    // The Exif data are incomplete. Other programs can't read a location from them either.
  }
}

/**
 * Clears the whole XMP text if it contains a location, because there are a dozen ways to write one.
 */
export function forgetPlaceInMarkup(text: Uint8Array): void {
  if (PLACE.test(new TextDecoder().decode(text))) text.fill(BLANK);
}

/**
 * Removes the location from Exif data, which consists of lists of 12-byte entries. A value that
 * doesn't fit into its entry is stored elsewhere, and the entry holds its address.
 */
function blankPlace(notes: Uint8Array): void {
  const view = new DataView(notes.buffer, notes.byteOffset, notes.length);
  const isLittle = view.getUint16(0) === 0x4949;
  const entriesAt = (list: number) =>
    Array.from({ length: view.getUint16(list, isLittle) }, (_, index) => list + 2 + index * 12);

  for (const entry of entriesAt(view.getUint32(4, isLittle))) {
    if (view.getUint16(entry, isLittle) !== GPS) continue;
    const place = view.getUint32(entry + 8, isLittle);
    // Entries about a picture's location have small ids. Another id means that a program has moved
    // them without updating this address. What is here now must not be cleared.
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
