import type * as LiveKit from 'livekit-client';
import { nowMonotonic } from '@/lib/monotonic-clock';

/** Nobody who hears nothing waits much longer before hanging up. */
const PATIENCE_MS = 30_000;
const GIVE_UP_MS = 60_000;

/**
 * When a room that has lost its server tries to reach it again: more than once a second at first. The
 * package's own pauses soon grow to ten seconds, in which the server may be back and the call still
 * silent. Two pauses may pass until people hear each other, because a server that has started anew
 * refuses the first attempt, which is to go on with the old connection.
 */
export function createReconnectPolicy(now = nowMonotonic) {
  let lostAt = 0;

  return {
    nextRetryDelayInMs({ retryCount }: Pick<LiveKit.ReconnectContext, 'retryCount'>) {
      // When a browser reports that the network is back, the package makes the first attempt without
      // asking for a pause or noting the time. Its own `elapsedMs` then counts from an earlier loss, or
      // from 1970. So the time counts from here, and anew after the first attempt.
      if (retryCount <= 1) lostAt = now();
      const lostMs = now() - lostAt;
      if (lostMs > GIVE_UP_MS) return null;
      const pauseMs = lostMs < PATIENCE_MS ? 600 : 5000;
      // By chance a little earlier or later, because the devices of a server's calls all lose it at the
      // same moment.
      return retryCount === 0 ? Math.random() * 500 : pauseMs * (0.5 + Math.random());
    },
  } satisfies LiveKit.ReconnectPolicy;
}
