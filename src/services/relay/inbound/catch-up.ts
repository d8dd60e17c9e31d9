import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { growingPause, wait } from '@/lib/wait';
import { RETRY_BASE_MS, RETRY_MAX_MS } from './protocol-policy';

/**
 * How long to wait for a missing message or key before the first pull. Messages that are only out
 * of order arrive within this time.
 */
const FIRST_MS = 1000;

/** The first pause after a pull that hasn't fetched all messages. */
const UNFINISHED_MS = 10_000;

/**
 * The search for a missing message or key stops after `MAX_PULLS` pulls, or when `MAX_COMPLETE` of
 * them have fetched all that the store has, without finding it. The next sync of all chats then
 * looks for it again.
 */
const MAX_PULLS = 60;
const MAX_COMPLETE = 6;

/** Whether a pull has fetched all that the store has. If it is cut off, the store has more. */
type Outcome = 'complete' | 'cut off' | 'failed';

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
    const times: Record<Outcome, number> = { complete: 0, 'cut off': 0, failed: 0 };
    for (let pulls = 0; pulls < MAX_PULLS && (await isWaiting(peer)); pulls += 1) {
      const outcome = await outcomeOf(pull(peer));
      times[outcome] += 1;
      if (times.complete === MAX_COMPLETE || !(await isWaiting(peer))) return;
      const alarm = new AbortController();
      running.set(peer, alarm);
      await sleep(pauseAfter(outcome, times[outcome]), alarm.signal);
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

const outcomeOf = (pulling: Promise<boolean>): Promise<Outcome> =>
  pulling.then(
    (isComplete) => (isComplete ? 'complete' : 'cut off'),
    (error) => {
      logFailure('[relay-service] missing messages not pulled, trying again soon:')(error);
      return 'failed';
    },
  );

function pauseAfter(outcome: Outcome, times: number): number {
  // This pause doesn't grow, because messages that have already arrived stay hidden until the
  // missing one comes.
  if (outcome === 'failed') return UNFINISHED_MS;
  // A store that always has more is asked up to a thousand times by each pull.
  const firstMs = outcome === 'cut off' ? UNFINISHED_MS : RETRY_BASE_MS;
  return growingPause(times - 1, firstMs, RETRY_MAX_MS);
}
