import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';

/**
 * Messages are added to their chats in order. If some take longer than this, the later ones no
 * longer wait for them.
 */
const WAIT_MS = 10_000;

export interface OpenPage {
  /**
   * Notes that this page of messages was decrypted. Call it within the session lock, because the
   * order of these calls is the order in which pages are added to their chats.
   */
  noteOpened(): void;
  /**
   * Resolves when the messages that were decrypted before this page, and come from the same peers,
   * are in their chats. Never wait for it within the session lock, because adding them may need
   * that lock.
   */
  turn(): Promise<void>;
}

interface Unmerged {
  peers: readonly DidHex[];
  merged: Promise<unknown>;
}

/**
 * Fetched pages and live messages that are decrypted but not in their chats yet. Later messages
 * from the same peers wait for them.
 */
const unmerged = new Set<Unmerged>();

/**
 * Runs a task that decrypts a page of messages and adds them to the peers' chats. Messages that are
 * decrypted later must also be added later, otherwise an edit wouldn't find its text.
 */
export function withOpenPage<T>(
  peers: readonly Did[],
  task: (page: OpenPage) => Promise<T>,
): Promise<T> {
  let earlier: Promise<void> | undefined;
  const page: OpenPage = {
    noteOpened() {
      if (earlier) return;
      earlier = allMerged(unmergedOf(peers));
      unmerged.add(entry);
    },
    turn: async () => earlier,
  };
  const run = Promise.resolve(page).then(task);
  const end = (): boolean => unmerged.delete(entry);
  const entry = { peers: peers.map(bodyOf), merged: run.then(end, end) };
  return run;
}

/**
 * Adds live messages to their chats, after the fetched messages that were decrypted before them.
 * Messages that are decrypted later wait for these live ones. A single live message that has
 * nothing to wait for is added at once, and nothing waits for it.
 */
export function afterOpenPages<T>(
  peers: readonly Did[],
  merge: () => Promise<T>,
  { areMany = false } = {},
): Promise<T> {
  if (!areMany && unmergedOf(peers).length === 0) return merge();
  return withOpenPage(peers, (page) => {
    page.noteOpened();
    return page.turn().then(merge);
  });
}

const unmergedOf = (peers: readonly Did[]): Unmerged[] =>
  [...unmerged].filter((entry) => peers.some((peer) => entry.peers.includes(bodyOf(peer))));

/**
 * Waits until messages that were decrypted earlier are in their chats, at most `WAIT_MS` for each
 * entry.
 */
async function allMerged(entries: readonly Unmerged[]): Promise<void> {
  for (const entry of entries) {
    if (!unmerged.has(entry)) continue;
    await limitTime(entry.merged, WAIT_MS, () => new Error('still being merged')).catch((error) => {
      unmerged.delete(entry);
      logFailure('[relay-service] 不再等前一页合入:')(error);
    });
  }
}
