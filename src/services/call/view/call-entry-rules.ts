import type { CallPhase } from '@/services/call/manager/call-manager-types';

/** Screens under "/call/" with fixed names. All other paths there end with a meeting id. */
export const CALL_NAMED_SCREENS: readonly string[] = [
  'conference',
  'conference-invite',
  'group',
  'invite',
];

/** How long after the start of the app the screen of an already running call may open by itself. */
export const MOUNT_NAV_WINDOW_MS = 5000;

/** The current state, from which it is decided whether the call screen opens by itself. */
interface CallNow {
  phase: CallPhase;
  /** Empty if there is no call. */
  meetingId: string;
  pathname: string;
  /** The system's call screen shows incoming calls instead of the app. */
  systemOwnsIncoming: boolean;
}

/**
 * What `callEntryStep` remembers until the call or the open page changes again. All fields except
 * `prevPhase` contain a meeting id.
 */
export interface CallEntryMemo {
  prevPhase: CallPhase;
  /**
   * The call whose screen opens after the user has left the meeting or invitation that is on the
   * screen.
   */
  deferred?: string;
  /** The call that is ringing on the system's call screen. */
  systemRinging?: string;
  /** The call that was answered on the system's call screen while the app was in the background. */
  backgroundDeferred?: string;
}

export const isCallRoute = (pathname: string): boolean => pathname.startsWith('/call');

export const isNamedCallScreen = (pathname: string): boolean =>
  isCallRoute(pathname) && CALL_NAMED_SCREENS.includes(pathname.split('/')[2] ?? '');

const isAnswered = (phase: CallPhase): boolean =>
  phase === 'connecting' || phase === 'connected' || phase === 'rekeying';

/** Whether a call has just begun whose screen should open, now or later. */
function begins(
  prevPhase: CallPhase,
  { phase, meetingId, systemOwnsIncoming }: Omit<CallNow, 'pathname'>,
): boolean {
  if (!meetingId || phase === prevPhase) return false;
  if (phase === 'calling') return true;
  if (systemOwnsIncoming) return prevPhase === 'ringing' && phase === 'connecting';
  return phase === 'ringing';
}

/** Whether to open the screen of a call that was already running when the app was opened. */
export function shouldEnterCallOnMount(now: CallNow): boolean {
  const { phase, meetingId, pathname, systemOwnsIncoming } = now;
  if (!meetingId || phase === 'idle' || phase === 'ended' || isCallRoute(pathname)) return false;
  return !(systemOwnsIncoming && phase === 'ringing');
}

/**
 * Decides whether to open the screen of a call that was already running at the start of the app.
 * Call this whenever the call or the open page changes, until it returns "done" or "push".
 */
export function mountNavStep({
  appVisible,
  elapsedMs,
  ...now
}: CallNow & { appVisible: boolean; elapsedMs: number }): 'done' | 'wait' | 'push' {
  if (isCallRoute(now.pathname)) return 'done';
  if (!appVisible) return 'wait';
  if (elapsedMs > MOUNT_NAV_WINDOW_MS) return 'done';
  return shouldEnterCallOnMount(now) ? 'push' : 'wait';
}

/**
 * Whether the call screen opens now. Call this whenever the call or the open page changes, with the
 * `memo` that it returned last time.
 */
export function callEntryStep(
  memo: CallEntryMemo,
  { appVisible = true, ...now }: CallNow & { appVisible?: boolean },
): { push: boolean; memo: CallEntryMemo } {
  const { phase, meetingId, pathname, systemOwnsIncoming } = now;
  const isElsewhere = !isCallRoute(pathname);
  const isShown = meetingId !== '' && pathname === `/call/${meetingId}`;
  const isRunning = phase !== 'idle' && phase !== 'ended';
  const isSame = (other: string | undefined): boolean => meetingId !== '' && other === meetingId;

  const deferred = isSame(memo.deferred) && isRunning && !isShown;
  const answeredUnseen = isSame(memo.backgroundDeferred) && isAnswered(phase) && !isShown;
  const step = (push: boolean, { isDeferred = deferred, isUnseen = answeredUnseen } = {}) => ({
    push,
    memo: {
      prevPhase: phase,
      ...(isDeferred && { deferred: meetingId }),
      ...(isUnseen && { backgroundDeferred: meetingId }),
      ...(systemOwnsIncoming && phase === 'ringing' && { systemRinging: meetingId }),
    },
  });

  if (answeredUnseen && appVisible && isElsewhere) return step(true, { isUnseen: false });
  if (systemOwnsIncoming && !appVisible && isAnswered(phase) && meetingId && isElsewhere) {
    return step(false, { isUnseen: true });
  }
  const isTakenOver = phase === 'ringing' && !systemOwnsIncoming && isSame(memo.systemRinging);
  if (begins(memo.prevPhase, now) || isTakenOver) {
    if (isElsewhere) return step(true, { isDeferred: false });
    if (isNamedCallScreen(pathname)) return step(false, { isDeferred: true });
  }
  return deferred && isElsewhere ? step(true, { isDeferred: false }) : step(false);
}
