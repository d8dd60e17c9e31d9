import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { wait } from '@/lib/wait';
import { RETRY_BASE_MS } from './protocol-policy';

/** Messages that are only out of order arrive within this time. */
const FIRST_MS = 1000;

/** After this many pulls, the missing message is left to the next sync of all peers. */
const MAX_PULLS = 6;

interface CatchUpPorts {
  /** Whether messages of the peer wait for an earlier one, or for keys, that a pull may bring. */
  isWaiting(peer: Did): Promise<boolean>;
  pull(peer: Did): Promise<void>;
  sleep?(ms: number, signal: AbortSignal): Promise<void>;
}

/**
 * Pulls a peer's messages when some wait for a missing one. Perhaps its sender failed to publish
 * it, and only the store can tell that it will never come.
 */
export function createCatchUp({ isWaiting, pull, sleep = wait }: CatchUpPorts) {
  /** Peers whose messages are being pulled. Aborting the signal starts the next pull at once. */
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
