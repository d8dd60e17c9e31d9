import { callConnectingSince, coldStartLatch } from '@/services/call/view/call-overlay-rules';

/**
 * Tells whether an incoming call has started the app. The app then shows nothing else until the
 * call has arrived or the user has waited for too long.
 */
export interface ConnectingWindow {
  mountedAt: number;
  /**
   * Whether a call has started the app, but its screen hasn't opened yet. Null until that is
   * certain.
   */
  coldStart: boolean | null;
  /** Since when the user has been waiting for the call, or 0. */
  connectingSince: number;
  /**
   * How long the user had waited for the app to connect the call that started it, when
   * `observeConnectingWindow` last ran.
   */
  elapsedMs: number;
}

interface Observation {
  /** Whether a push has announced a call that hasn't arrived in the app yet. */
  pushPending: boolean;
  /** When the app first handled a push as a new call since it was started, or 0. */
  firstPushAt: number;
  onCallRoute: boolean;
  graceMs: number;
}

export const newConnectingWindow = (now: number): ConnectingWindow => ({
  ...{ mountedAt: now, coldStart: null, connectingSince: 0, elapsedMs: 0 },
});

export function observeConnectingWindow(
  { mountedAt, ...before }: ConnectingWindow,
  { firstPushAt, onCallRoute, graceMs, ...seen }: Observation,
  now: number,
): ConnectingWindow {
  const pushPending = seen.pushPending || (firstPushAt > 0 && now - firstPushAt < graceMs);
  const coldStart = coldStartLatch({
    ...{ onCallRoute, graceMs, pushPending },
    prev: before.coldStart,
    sinceMountMs: now - mountedAt,
  });
  const connectingSince = callConnectingSince({
    coldStartWindow: coldStart === true,
    prev: before.connectingSince,
    pushPending,
    now: firstPushAt || now,
  });
  const elapsedMs = connectingSince > 0 ? now - connectingSince : 0;
  return { mountedAt, coldStart, connectingSince, elapsedMs };
}
