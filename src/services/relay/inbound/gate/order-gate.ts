/** How many early messages can wait for the ones before them. */
export const BUF_MAX = 512;

/**
 * How many messages the gate remembers as handled while an earlier one is missing. If a pull
 * repeats a forgotten one, this device tries in vain to decrypt it again.
 */
export const RELEASED_MAX = 5000;

export type OrderGate<Entry> = ReturnType<typeof createOrderGate<Entry>>;

/**
 * Passes on the messages that a device has sent in a row, in order and each only once. Messages
 * that arrive early wait for their turn. The "head" is the position whose turn it is.
 */
export function createOrderGate<Entry>() {
  const buffer = new Map<number, Entry>();
  const released = new Set<number>();
  let head: number | null = null;
  /**
   * All messages before this position in the chain were already handled. Only valid if `isTrusted`
   * is set.
   */
  let origin = 0;
  let isTrusted = false;

  const isDone = (position: number): boolean =>
    (isTrusted && position < origin) || released.has(position);

  const isWaiting = (position: number): boolean =>
    head !== null && position >= head && !isDone(position);

  function passReleased(): void {
    while (head !== null && isDone(head)) head += 1;
  }

  /**
   * Remembers the messages before the first missing one by a single position, `origin`, instead of
   * one by one.
   */
  function trim(): void {
    while (isTrusted && released.delete(origin)) origin += 1;
    if (released.size > RELEASED_MAX) released.delete(Math.min(...released));
  }

  return {
    isDone,
    isWaiting,

    /** Sets which message is expected next, according to the saved progress. */
    prime(position: number): void {
      if (head !== null) return;
      head = position;
      origin = position;
      isTrusted = true;
    },

    next: (): number | null => head,

    /**
     * The position in the chain of the first message that the caller hasn't handled yet. The caller
     * saves it as the progress. Null before the first message, unless `prime` was called.
     */
    safeProgress(): number | null {
      if (head === null) return null;
      let position = origin;
      while (released.has(position)) position += 1;
      return position;
    },

    /**
     * Adds messages that have arrived and that the caller hasn't handled yet. If an added one was
     * sent before the message whose turn it is, the gate goes back to it.
     */
    intake(items: readonly { position: number; entry: Entry }[]): void {
      for (const { position, entry } of items) {
        if (!isDone(position) && !buffer.has(position)) buffer.set(position, entry);
      }
      const lowest = Math.min(...buffer.keys());
      if (buffer.size > 0 && (head === null || lowest < head)) head = lowest;
      while (buffer.size > BUF_MAX) buffer.delete(Math.max(...buffer.keys()));
    },

    /** The message whose turn it is, or null if it hasn't arrived. */
    peek(): { position: number; entry: Entry } | null {
      passReleased();
      const entry = head === null ? undefined : buffer.get(head);
      return head === null || entry === undefined ? null : { position: head, entry };
    },

    /** Notes that the caller has handled the message from `peek`, and moves on to the next one. */
    ack(): void {
      if (head === null) return;
      buffer.delete(head);
      released.add(head);
      trim();
      head += 1;
      passReleased();
    },

    /**
     * Notes that the caller has handled the message at this position before its turn. Does nothing
     * if a message with the same position is waiting, because it may be another one.
     */
    pass(position: number): void {
      if (buffer.has(position)) return;
      released.add(position);
      passReleased();
      trim();
    },

    /** Whether messages wait for one that hasn't arrived. */
    hasGap: (): boolean => head !== null && buffer.size > 0 && !buffer.has(head),

    /** Goes on with the next message that has arrived, because the missing ones won't come. */
    skipGap(): void {
      if (buffer.size > 0) head = Math.min(...buffer.keys());
    },

    /** The messages that arrived early and wait for a missing one. */
    waiting: (): Entry[] => Array.from(buffer.values()),
    positions: (): number[] => Array.from(buffer.keys()).sort((a, b) => a - b),
  };
}
