import type { AnswerSource, CallPhase } from '@/services/call/manager/call-manager-types';
import { isCallRoute, isNamedCallScreen } from './call-entry-rules';

/**
 * Whether the "connecting" overlay may cover the current screen. It never covers the screens of
 * group calls and meetings.
 */
export const callConnectingMayCover = (pathname: string): boolean => !isNamedCallScreen(pathname);

interface ColdStart {
  onCallRoute: boolean;
  /** What `coldStartLatch` returned last. Null at first. */
  prev: boolean | null;
  sinceMountMs: number;
  graceMs: number;
  /** A push has announced a call that hasn't arrived yet, or did so less than `graceMs` ago. */
  pushPending: boolean;
}

/**
 * Whether a call has started the app, but the call's screen hasn't opened yet. Null if that isn't
 * certain yet.
 */
export function coldStartLatch(start: ColdStart): boolean | null {
  if (start.onCallRoute) return false;
  if (start.prev !== null) return start.prev;
  if (start.sinceMountMs >= start.graceMs) return false;
  return start.pushPending ? true : null;
}

/** Since when the user has been waiting for the call that started the app. 0 if there is none. */
export function callConnectingSince(wait: {
  coldStartWindow: boolean;
  prev: number;
  pushPending: boolean;
  now: number;
}): number {
  if (!wait.coldStartWindow) return 0;
  if (wait.prev > 0) return wait.prev;
  return wait.pushPending ? wait.now : 0;
}

interface ConnectingPage {
  pathname: string;
  phase: CallPhase;
  accepting: AnswerSource | undefined;
  isCaller: boolean;
  systemOwnsIncoming: boolean;
  /**
   * The user has answered on the system's call screen, but the app isn't connecting the call yet.
   */
  systemAnswered: boolean;
  coldStartWindow: boolean;
  elapsedMs: number;
  maxWaitMs: number;
}

/**
 * Whether the "connecting" screen covers the app, because a call has started the app or was
 * answered outside it.
 */
export function shouldShowCallConnecting(page: ConnectingPage): boolean {
  const { pathname, phase, accepting, isCaller, systemOwnsIncoming } = page;
  if (!callConnectingMayCover(pathname)) return false;

  const isConnecting = phase === 'connecting';
  const isOnItsScreen = pathname.startsWith('/call/');
  if (isOnItsScreen && (isConnecting || (phase === 'ringing' && accepting))) return false;

  const isComing = phase === 'idle' || phase === 'ringing';
  if (isCaller) return false;
  if (systemOwnsIncoming && page.systemAnswered && (isComing || isConnecting)) return true;
  if (accepting === 'banner' && (phase === 'ringing' || isConnecting)) return true;
  if (systemOwnsIncoming || isCallRoute(pathname)) return false;
  return page.coldStartWindow && isComing && page.elapsedMs < page.maxWaitMs;
}

/** Whether the "connecting" overlay is shown for a push whose call hasn't arrived yet. */
export const shouldShowCallConnectingOverlay = (page: {
  pushPending: boolean;
  phase: CallPhase;
  pathname: string;
}): boolean => page.pushPending && page.phase === 'idle' && !isCallRoute(page.pathname);

interface CallScreenStep {
  /**
   * The meeting whose call screen was closed last. That screen isn't closed twice, because the
   * second time would close the page below it.
   */
  leftRoute: string | null;
  routeMeetingId: string;
  stateMeetingId: string;
  phase: CallPhase;
  localHangup: boolean;
  systemOwnsIncoming: boolean;
  hasOutcome: boolean;
}

/** Whether the call screen stays, closes, or switches to the next call. */
export function callScreenNavStep(step: CallScreenStep): 'stay' | 'back' | 'replace' {
  const { routeMeetingId, stateMeetingId, phase } = step;
  if (step.leftRoute === routeMeetingId) return 'stay';
  if (phase === 'ending' && step.localHangup) return 'back';

  const isRunning = phase !== 'idle' && phase !== 'ended';
  if (isRunning && stateMeetingId && stateMeetingId !== routeMeetingId) {
    return step.systemOwnsIncoming && phase === 'ringing' ? 'back' : 'replace';
  }
  return phase !== 'idle' || step.hasOutcome ? 'stay' : 'back';
}

/**
 * The meeting that the call screen's buttons act on: the current call's or, if there is none, the
 * one for which the screen was opened.
 */
export const callScreenActionTarget = (stateMeetingId: string, routeMeetingId: string): string =>
  stateMeetingId || routeMeetingId;

/**
 * Where an incoming call can be answered. "choice": on the app's call screen. "system": on the
 * system's call screen.
 */
export function callScreenRinging(call: {
  phase: CallPhase;
  accepting: AnswerSource | undefined;
  systemOwnsIncoming: boolean;
}): 'choice' | 'system' | null {
  if (call.phase !== 'ringing' || call.accepting) return null;
  return call.systemOwnsIncoming ? 'system' : 'choice';
}

interface MeetingInvite {
  invite: { meetingId: string };
  /**
   * The user has accepted the invite outside the app, or was in the meeting when they reloaded the
   * page.
   */
  autoJoin: boolean;
}

/** Whether to open the invite screen of a group meeting. `prev` is the last checked invite. */
export function shouldOpenConferenceInvite({
  invite,
  prev,
  pathname,
  fresh,
  systemOwnsIncoming,
}: {
  invite: MeetingInvite | null;
  prev: MeetingInvite | null;
  pathname: string;
  fresh: boolean;
  systemOwnsIncoming: boolean;
}): boolean {
  if (!invite || !fresh || isCallRoute(pathname)) return false;
  const wasShown = prev?.invite.meetingId === invite.invite.meetingId;
  if (systemOwnsIncoming) return invite.autoJoin && !(wasShown && prev?.autoJoin);
  return !wasShown;
}
