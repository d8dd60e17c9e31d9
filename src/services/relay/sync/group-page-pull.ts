/** So many missing keys are remembered. With more, the next pull looks at everything again. */
const MAX_HELD_EPOCHS = 16;

interface Page<Message, Cursor> {
  messages: readonly Message[];
  /** Behind this page. */
  next?: Cursor | undefined;
  /** Whether the store has nothing more. */
  end: boolean;
}

/** Where a pull came to that may not forget the messages it couldn't open. */
export interface HeldScan<Cursor> {
  /** The committed cursor at that time. */
  anchor: Cursor | undefined;
  next: Cursor;
  /** Epochs of the missing keys; left out when there are too many. */
  held?: number[];
}

interface GroupPagePull<Message, Cursor> {
  /** None before the first page. */
  cursor: Cursor | undefined;
  scan: HeldScan<Cursor> | undefined;
  maxPages: number;
  /** Asks for the next page while one is being processed. */
  prefetch?: boolean;
  /** Called before the messages of each page; the result after them. */
  pageScope?(): () => void;
  /** Whether one of these keys is there by now, or its messages needn't be waited for. */
  revisit(epochs: readonly number[]): Promise<boolean>;
  pull(cursor: Cursor | undefined): Promise<Page<Message, Cursor>>;
  /** "key" when the message brought a group key. May see the same message again. */
  process(message: Message): Promise<'done' | 'key' | { held: number }>;
  commit(cursor: Cursor): Promise<void>;
  saveScan(scan: HeldScan<Cursor> | undefined): Promise<void>;
}

/**
 * Pulls a group's messages. Where one waits for its key, the committed cursor stays before it and only
 * a scan goes on, so that the message comes again when the key is there.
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
    // Its failure counts when its page is taken.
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

/** A scan goes on where it ended as long as its keys are missing. */
async function startOf<Message, Cursor>({
  cursor,
  scan,
  revisit,
}: GroupPagePull<Message, Cursor>): Promise<{ cursor: Cursor | undefined; held: Held }> {
  const isUsable = scan?.held && same(scan.anchor, cursor) && !(await revisit(scan.held));
  return isUsable
    ? { cursor: scan.next, held: createHeld(scan.held) }
    : { cursor, held: createHeld() };
}

/** Whether a message brought a key. */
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

/** The keys that messages wait for. */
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
