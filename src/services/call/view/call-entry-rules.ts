import type { CallPhase } from '@/services/call/manager/call-manager-types';

/** What lies under "/call/" beside the calls themselves, which go by their meeting's id. */
export const CALL_NAMED_SCREENS: readonly string[] = [
  'conference',
  'conference-invite',
  'group',
  'invite',
];

/** For so long after the start, the screen of a call that already runs is opened. */
export const MOUNT_NAV_WINDOW_MS = 5000;

/** What decides whether the screen of a call opens by itself. */
interface CallNow {
  phase: CallPhase;
  /** Empty without a call. */
  meetingId: string;
  pathname: string;
  /** The phone's own call screen rings, or has been answered. */
  systemOwnsIncoming: boolean;
}

/** What has to be known of the steps before. Each field but the first names a meeting. */
export interface CallEntryMemo {
  prevPhase: CallPhase;
  /** Its screen waits until the user leaves the meeting or the invitation in front. */
  deferred?: string;
  /** The phone's own call screen rings for it. */
  systemRinging?: string;
  /** It was answered there while the app wasn't seen. */
  backgroundDeferred?: string;
}

export const isCallRoute = (pathname: string): boolean => pathname.startsWith('/call');

export const isNamedCallScreen = (pathname: string): boolean =>
  isCallRoute(pathname) && CALL_NAMED_SCREENS.includes(pathname.split('/')[2] ?? '');

const isAnswered = (phase: CallPhase): boolean =>
  phase === 'connecting' || phase === 'connected' || phase === 'rekeying';

/** Whether a call begins here, wherever the user is. */
function begins(
  prevPhase: CallPhase,
  { phase, meetingId, systemOwnsIncoming }: Omit<CallNow, 'pathname'>,
): boolean {
  if (!meetingId || phase === prevPhase) return false;
  if (phase === 'calling') return true;
  if (systemOwnsIncoming) return prevPhase === 'ringing' && phase === 'connecting';
  return phase === 'ringing';
}

/** For a call that ran before there was anything on the screen. */
export function shouldEnterCallOnMount(now: CallNow): boolean {
  const { phase, meetingId, pathname, systemOwnsIncoming } = now;
  if (!meetingId || phase === 'idle' || phase === 'ended' || isCallRoute(pathname)) return false;
  return !(systemOwnsIncoming && phase === 'ringing');
}

/** To be asked again after each change, until the answer is "done" or the screen was opened. */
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

/** Whether the screen of the call opens now. To be asked after every change, with the last memo. */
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
