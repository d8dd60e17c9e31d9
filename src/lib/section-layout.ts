// Lists get the place of every slot from these, and so can jump to rows that were never drawn.

export interface SlotLayout {
  length: number;
  offset: number;
  index: number;
}

/** Looks up the place of a slot. Beyond either end it is 0 long. */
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
  /** Rows of each section. */
  counts: readonly number[];
  rowH: number;
  /** Between two rows of a section. */
  sepH: number;
  headerH: (section: number) => number;
}

/** A section takes a slot for its header, one for each row and one for its empty footer. */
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

/** For lists whose items are whole sections. */
export const groupSlotLengths = ({ counts, headerH, rowH }: GroupedList): number[] =>
  counts.map((count) => headerH + count * rowH);
