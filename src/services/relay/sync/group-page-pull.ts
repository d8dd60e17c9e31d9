/**
 * How many missing keys are remembered. If there are more, the next pull reads all messages after
 * the saved cursor again.
 */
const MAX_HELD_EPOCHS = 16;

interface Page<Message, Cursor> {
  messages: readonly Message[];
  /**
   * Where the next page begins. Missing if this page is empty or the store's cursor is implausible.
   */
  next?: Cursor | undefined;
  /** Whether the store has no more messages. */
  end: boolean;
}

/**
 * How far a pull has read after it met messages whose keys are missing. The saved cursor stays
 * before these messages.
 */
export interface HeldScan<Cursor> {
  /**
   * The saved cursor at the time of this pull. If it has moved since, the next pull begins at the
   * new one.
   */
  anchor: Cursor | undefined;
  next: Cursor;
  /**
   * The epochs whose group keys haven't arrived, so that their messages are held back. Undefined if
   * there are too many.
   */
  held?: number[];
}

interface GroupPagePull<Message, Cursor> {
  /** The saved cursor: no message before it waits for a key. Undefined until one is saved. */
  cursor: Cursor | undefined;
  scan: HeldScan<Cursor> | undefined;
  maxPages: number;
  /** Whether the next page is requested while one is being processed. */
  prefetch?: boolean;
  /**
   * Called before the messages of a page are added to the chat. Until the returned function is
   * called, they are collected, to be shown and saved together.
   */
  pageScope?(): () => void;
  /**
   * Returns whether the key of one of these epochs has arrived, or needn't be waited for any
   * longer. The caller then reads the messages again that waited for it.
   */
  revisit(epochs: readonly number[]): Promise<boolean>;
  pull(cursor: Cursor | undefined): Promise<Page<Message, Cursor>>;
  /**
   * Decrypts a message and adds it to the group's chat. "key": it brought a group key. `held`: it
   * waits for the key of that epoch, and is passed in again later.
   */
  process(message: Message): Promise<'done' | 'key' | { held: number }>;
  commit(cursor: Cursor): Promise<void>;
  saveScan(scan: HeldScan<Cursor> | undefined): Promise<void>;
}

/**
 * Fetches a group's messages from the server. If the key of one is missing, the saved cursor stays
 * before that message, so that it comes again when the key has arrived. Meanwhile the messages
 * after it are read, which is called a scan.
 */
export async function pullGroupPages<Message, Cursor>(
  options: GroupPagePull<Message, Cursor>,
): Promise<void> {
  const { maxPages, prefetch, pull, commit, saveScan } = options;
  let committed = options.cursor;
  let { cursor, held } = await startOf(options);
  let mayRestart = true;
  let ahead: Promise<Page<Message, Cursor>> | undefined;

  for (let left = maxPages; left > 0; left -= 1) {
    const page = await (ahead ?? pull(cursor));
    const { next } = page;
    const isLast = page.end || next === undefined || same(next, cursor);
    ahead = prefetch && !isLast && left > 1 ? pull(next) : undefined;
    // Prevents a warning about an unhandled error. The error is thrown when the page is awaited.
    ahead?.catch(() => {});

    const hasNewKey = await processPage(page, held, options);
    if (held.isHolding && hasNewKey && mayRestart) {
      mayRestart = false;
      await saveScan(undefined);
      cursor = committed;
      held = createHeld();
      ahead = undefined;
      continue;
    }
    if (!held.isHolding) {
      if (next !== undefined) {
        await commit(next);
        committed = next;
      }
      await saveScan(undefined);
    } else if (next !== undefined) {
      await saveScan({ anchor: committed, next, ...held.remembered() });
    }
    if (isLast) return;
    cursor = next;
  }
}

/**
 * Decides where the pull begins. If an earlier pull has read messages whose keys are still missing,
 * this one goes on where that one ended.
 */
async function startOf<Message, Cursor>({
  cursor,
  scan,
  revisit,
  saveScan,
}: GroupPagePull<Message, Cursor>): Promise<{ cursor: Cursor | undefined; held: Held }> {
  const isUsable = scan?.held && same(scan.anchor, cursor) && !(await revisit(scan.held));
  if (isUsable) return { cursor: scan.next, held: createHeld(scan.held) };
  // `revisit` tells of a key only once. If this pull fails, the next one must begin here, too.
  if (scan) await saveScan(undefined);
  return { cursor, held: createHeld() };
}

/**
 * Decrypts the messages of one page and adds them to the chat. Returns whether any of them brought
 * a group key.
 */
async function processPage<Message, Cursor>(
  { messages }: Page<Message, Cursor>,
  held: Held,
  { process, pageScope }: GroupPagePull<Message, Cursor>,
): Promise<boolean> {
  const endScope = pageScope?.();
  let hasNewKey = false;
  try {
    for (const message of messages) {
      const outcome = await process(message);
      if (outcome === 'key') hasNewKey = true;
      else if (outcome !== 'done') held.add(outcome.held);
    }
  } finally {
    endScope?.();
  }
  return hasNewKey;
}

type Held = ReturnType<typeof createHeld>;

/** Collects the epochs of the keys that messages wait for. */
function createHeld(known: readonly number[] = []) {
  const epochs = new Set(known);

  return {
    get isHolding(): boolean {
      return epochs.size > 0;
    },
    add: (epoch: number): void => void epochs.add(epoch),
    remembered: () => (epochs.size <= MAX_HELD_EPOCHS ? { held: [...epochs] } : {}),
  };
}

const same = (one: unknown, other: unknown): boolean =>
  JSON.stringify(one) === JSON.stringify(other);
