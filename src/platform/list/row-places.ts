/** The assumed height in pixels of a row that hasn't been drawn yet. */
const GUESS = 64;

/** A range of rows. `end` is the index after the last one. */
export interface Rows {
  first: number;
  end: number;
}

/**
 * Computes where the rows of a long list are, although only a few are drawn. The first row is at
 * the bottom.
 */
export function createRowPlaces() {
  const measured = new Map<string, number>();
  let ids: readonly string[] = [];
  let heights = new Float64Array();
  /**
   * The lower edge of each row, from the bottom row up, followed by the upper edge of the top row.
   */
  let edges = new Float64Array(1);

  function place(): void {
    let edge = 0;
    heights.forEach((height, index) => {
      edge += height;
      edges[index + 1] = edge;
    });
  }

  /**
   * A row's lower edge. Row 0 is at the bottom, so this is also the upper edge of row `index - 1`.
   */
  const edgeOf = (index: number): number =>
    edges[Math.max(0, Math.min(index, ids.length))] as number;

  /** The row at this distance from the list's lower end, or the nearest one. */
  function rowAt(height: number): number {
    let [low, high] = [0, ids.length - 1];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (edgeOf(middle + 1) > height) high = middle;
      else low = middle + 1;
    }
    return Math.max(0, low);
  }

  const between = (low: number, high: number): Rows => ({
    first: rowAt(low),
    end: Math.min(ids.length, rowAt(high) + 1),
  });

  return {
    edgeOf,
    total: (): number => edgeOf(ids.length),

    rowAt,
    between,

    /** The rows of which at least half lies between the two heights. */
    mostlyBetween(low: number, high: number): Rows {
      const isMostly = (index: number) => {
        const [from, to] = [edgeOf(index), edgeOf(index + 1)];
        return Math.min(to, high) - Math.max(from, low) >= (to - from) / 2;
      };
      let { first, end } = between(low, high);
      while (first < end && !isMostly(first)) first += 1;
      while (first < end && !isMostly(end - 1)) end -= 1;
      return { first, end };
    },

    measure(rows: Iterable<{ index: number; height: number }>): void {
      for (const { index, height } of rows) {
        heights[index] = height;
        measured.set(ids[index] as string, height);
      }
      place();
    },

    setRows(next: readonly string[]): void {
      ids = next;
      heights = Float64Array.from(next, (id) => measured.get(id) ?? GUESS);
      edges = new Float64Array(next.length + 1);
      place();
    },
  };
}
