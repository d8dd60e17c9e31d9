import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { wait } from '@/lib/wait';
import { RETRY_BASE_MS } from './protocol-policy';

/** What is merely out of order comes within it. */
const FIRST_MS = 1000;

/** Then the next sync of all peers has to bring it. */
const MAX_PULLS = 6;

interface CatchUpPorts {
  /** Whether messages of the peer wait for what a pull may bring. */
  isWaiting(peer: Did): Promise<boolean>;
  pull(peer: Did): Promise<void>;
  sleep?(ms: number, signal: AbortSignal): Promise<void>;
}

/**
 * Pulls a peer's messages when they wait for one that doesn't come. Its sender may have failed to
 * publish it, and only the store can tell that it never will.
 */
export function createCatchUp({ isWaiting, pull, sleep = wait }: CatchUpPorts) {
  /** Peers that are being caught up with, and what wakes them for the next pull. */
  const running = new Map<Did, AbortController>();

  async function run(peer: Did): Promise<void> {
    await sleep(FIRST_MS, new AbortController().signal);
    for (let pulls = 0; pulls < MAX_PULLS && (await isWaiting(peer)); pulls += 1) {
      await pull(peer).catch(logFailure('[relay-service] 补拉缺口失败(稍后再试):'));
      if (!(await isWaiting(peer))) return;
      const alarm = new AbortController();
      running.set(peer, alarm);
      await sleep(RETRY_BASE_MS * 2 ** pulls, alarm.signal);
    }
  }

  return function catchUp(peer: Did): void {
    running.get(peer)?.abort();
    if (running.has(peer)) return;
    running.set(peer, new AbortController());
    run(peer)
      .catch(logFailure('[relay-service] 补拉缺口中止:'))
      .finally(() => running.delete(peer));
  };
}
