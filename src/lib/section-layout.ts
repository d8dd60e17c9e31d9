// Computes the position of each slot in a list, so that the list can jump to rows that were never
// drawn. A slot is a row, or the header or footer of a section.

export interface SlotLayout {
  length: number;
  offset: number;
  index: number;
}

/**
 * Returns a function that gives the position of a slot: a row, header or footer. Its length is 0 if
 * the list has no slot with this index.
 */
export function layoutFromLengths(lengths: readonly number[]): (index: number) => SlotLayout {
  const offsets = [0];
  let total = 0;
  for (const length of lengths) {
    total += length;
    offsets.push(total);
  }

  return (index) => ({
    length: lengths[index] ?? 0,
    offset: offsets[Math.min(Math.max(index, 0), lengths.length)] ?? 0,
    index,
  });
}

interface SectionedList {
  /** The number of rows in each section. */
  counts: readonly number[];
  rowH: number;
  /** The height of the separator between two rows. */
  sepH: number;
  headerH: (section: number) => number;
}

/**
 * Returns the lengths of all slots. Each section has one for its header, one for each row, and one
 * for its empty footer.
 */
export function sectionSlotLengths({ counts, rowH, sepH, headerH }: SectionedList): number[] {
  return counts.flatMap((count, section) => {
    const rows = Array.from({ length: count }, (_, row) => (row < count - 1 ? rowH + sepH : rowH));
    return [headerH(section), ...rows, 0];
  });
}

interface GroupedList {
  counts: readonly number[];
  headerH: number;
  rowH: number;
}

/** The heights of a list's items, if each item is a whole section with its header and rows. */
export const groupSlotLengths = ({ counts, headerH, rowH }: GroupedList): number[] =>
  counts.map((count) => headerH + count * rowH);
