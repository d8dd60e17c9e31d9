/** Early messages that wait for those before them. */
export const BUF_MAX = 512;

/** Positions remembered behind a gap. What is forgotten is opened again when a pull repeats it. */
export const RELEASED_MAX = 5000;

export type OrderGate<Entry> = ReturnType<typeof createOrderGate<Entry>>;

/**
 * Gives out the messages of one sending chain in their order. Each position is taken once; what is
 * early waits for the head, which is the next position to give out.
 */
export function createOrderGate<Entry>() {
  const buffer = new Map<number, Entry>();
  const released = new Set<number>();
  let head: number | null = null;
  /** Everything before it was given out, if it came from a trusted place. */
  let origin = 0;
  let isTrusted = false;

  const isDone = (position: number): boolean =>
    (isTrusted && position < origin) || released.has(position);

  const isWaiting = (position: number): boolean =>
    head !== null && position >= head && !isDone(position);

  function passReleased(): void {
    while (head !== null && isDone(head)) head += 1;
  }

  /** The origin remembers all up to the first gap. */
  function trim(): void {
    while (isTrusted && released.delete(origin)) origin += 1;
    if (released.size > RELEASED_MAX) released.delete(Math.min(...released));
  }

  return {
    isDone,
    isWaiting,

    /** Goes on where an earlier run ended. */
    prime(position: number): void {
      if (head !== null) return;
      head = position;
      origin = position;
      isTrusted = true;
    },

    next: (): number | null => head,

    /** Up to here everything was given out. Null before the first message. */
    safeProgress(): number | null {
      if (head === null) return null;
      let position = origin;
      while (released.has(position)) position += 1;
      return position;
    },

    /** Takes in what isn't done yet. Without a head, it begins with the lowest position. */
    intake(items: readonly { position: number; entry: Entry }[]): void {
      for (const { position, entry } of items) {
        if (!isDone(position) && !buffer.has(position)) buffer.set(position, entry);
      }
      const lowest = Math.min(...buffer.keys());
      if (buffer.size > 0 && (head === null || lowest < head)) head = lowest;
      while (buffer.size > BUF_MAX) buffer.delete(Math.max(...buffer.keys()));
    },

    /** The message at the head, if it is there. */
    peek(): { position: number; entry: Entry } | null {
      passReleased();
      const entry = head === null ? undefined : buffer.get(head);
      return head === null || entry === undefined ? null : { position: head, entry };
    },

    /** The message at the head is given out. */
    ack(): void {
      if (head === null) return;
      buffer.delete(head);
      released.add(head);
      trim();
      head += 1;
      passReleased();
    },

    /** A message was given out without waiting. One that waits at its position keeps it. */
    pass(position: number): void {
      if (buffer.has(position)) return;
      released.add(position);
      passReleased();
      trim();
    },

    /** Whether messages wait for one that hasn't come. */
    hasGap: (): boolean => head !== null && buffer.size > 0 && !buffer.has(head),

    /** Goes on with the lowest message that waits. */
    skipGap(): void {
      if (buffer.size > 0) head = Math.min(...buffer.keys());
    },

    /** What waits, and where. */
    waiting: (): Entry[] => Array.from(buffer.values()),
    positions: (): number[] => Array.from(buffer.keys()).sort((a, b) => a - b),
  };
}
