import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';

/** A merge that hangs holds up the later ones no longer than this, and only once. */
const WAIT_MS = 10_000;

export interface OpenPage {
  /** Call it within the session lock, whose order the merges keep. */
  noteOpened(): void;
  /** Resolves when all is merged that was opened before. Never wait for it within the lock. */
  turn(): Promise<void>;
}

interface Unmerged {
  peers: readonly DidHex[];
  merged: Promise<unknown>;
}

/** Pulled pages of which something is opened and not merged yet, and what waits behind them. */
const unmerged = new Set<Unmerged>();

/**
 * Runs the task, which opens and merges one page of the talk with the peers. What is opened after a
 * page must not be merged before it: an edit wouldn't find its message.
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

/** For what came live. If it has to wait, it takes a place in the line, or all would go on at once. */
export function afterOpenPages<T>(peers: readonly Did[], merge: () => Promise<T>): Promise<T> {
  if (unmergedOf(peers).length === 0) return merge();
  return withOpenPage(peers, (page) => {
    page.noteOpened();
    return page.turn().then(merge);
  });
}

const unmergedOf = (peers: readonly Did[]): Unmerged[] =>
  [...unmerged].filter((entry) => peers.some((peer) => entry.peers.includes(bodyOf(peer))));

/** One by one, so that those who give up on the same merge still keep their order. */
async function allMerged(entries: readonly Unmerged[]): Promise<void> {
  for (const entry of entries) {
    if (!unmerged.has(entry)) continue;
    await limitTime(entry.merged, WAIT_MS, () => new Error('still being merged')).catch((error) => {
      unmerged.delete(entry);
      logFailure('[relay-service] 不再等前一页合入:')(error);
    });
  }
}
