import type * as LiveKit from 'livekit-client';

/** Nobody who hears nothing waits much longer before hanging up. */
const PATIENCE_MS = 30_000;
const GIVE_UP_MS = 60_000;

/**
 * When a room that has lost its server tries to reach it again: more than once a second at first. The
 * package's own pauses soon grow to ten seconds, in which the server may be back and the call still
 * silent. Two pauses may pass until people hear each other, because a server that has started anew
 * refuses the first attempt, which is to go on with the old connection.
 */
export const reconnectPolicy: LiveKit.ReconnectPolicy = {
  nextRetryDelayInMs({ retryCount, elapsedMs }) {
    if (elapsedMs > GIVE_UP_MS) return null;
    const pauseMs = elapsedMs < PATIENCE_MS ? 600 : 5000;
    // By chance a little earlier or later, because the devices of a server's calls all lose it at the
    // same moment.
    return retryCount === 0 ? Math.random() * 500 : pauseMs * (0.5 + Math.random());
  },
};
