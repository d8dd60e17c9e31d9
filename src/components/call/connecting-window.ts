import { callConnectingSince, coldStartLatch } from '@/services/call/view/call-overlay-rules';

/** Whether a call has started the app, which then shows nothing else until the call is here. */
export interface ConnectingWindow {
  mountedAt: number;
  /** Null until it is certain. */
  coldStart: boolean | null;
  /** Since when the user waits for the call, or 0. */
  connectingSince: number;
  /** For how long, when it was last looked at. */
  elapsedMs: number;
}

interface Observation {
  /** A banner shows a call that isn't here yet. */
  pushPending: boolean;
  /** When the first one was shown, or 0. */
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
