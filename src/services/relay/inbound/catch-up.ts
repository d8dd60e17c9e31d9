import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { growingPause, wait } from '@/lib/wait';
import { RETRY_BASE_MS, RETRY_MAX_MS } from './protocol-policy';

/**
 * How long to wait for a missing message or key before the first pull. Messages that are only out
 * of order arrive within this time.
 */
const FIRST_MS = 1000;

/**
 * The pause after a pull that hasn't fetched all messages. It doesn't grow, because messages that
 * have already arrived stay hidden until the missing one comes. If the store always has more, its
 * limit in `background-lane` ends the next pulls at once.
 */
const UNFINISHED_MS = 10_000;

/**
 * The search for a missing message or key stops after `MAX_PULLS` pulls, or when `MAX_COMPLETE` of
 * them have fetched all that the store has, without finding it. The next sync of all chats then
 * looks for it again.
 */
const MAX_PULLS = 60;
const MAX_COMPLETE = 6;

interface CatchUpPorts {
  /**
   * Whether messages of the peer wait for something that a pull may bring, such as an earlier
   * message or keys.
   */
  isWaiting(peer: Did): Promise<boolean>;
  /** Fetches the messages with a peer. Returns whether the store has no more of them. */
  pull(peer: Did): Promise<boolean>;
  sleep?(ms: number, signal: AbortSignal): Promise<void>;
}

/**
 * Pulls a peer's messages when some wait for a missing one. Perhaps its sender failed to publish
 * it, and only the store can tell that it will never come.
 */
export function createCatchUp({ isWaiting, pull, sleep = wait }: CatchUpPorts) {
  /**
   * Peers whose messages are being pulled. Aborting a signal ends the pause before the next pull.
   */
  const running = new Map<Did, AbortController>();

  async function run(peer: Did): Promise<void> {
    await sleep(FIRST_MS, new AbortController().signal);
    let complete = 0;
    for (let pulls = 0; pulls < MAX_PULLS && (await isWaiting(peer)); pulls += 1) {
      const isComplete = await pull(peer).catch(
        logFailure('[relay-service] missing messages not pulled, trying again soon:'),
      );
      if (isComplete) complete += 1;
      if (complete === MAX_COMPLETE || !(await isWaiting(peer))) return;
      const alarm = new AbortController();
      running.set(peer, alarm);
      const ms = isComplete
        ? growingPause(complete - 1, RETRY_BASE_MS, RETRY_MAX_MS)
        : UNFINISHED_MS;
      await sleep(ms, alarm.signal);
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
