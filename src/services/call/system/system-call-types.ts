import type { SystemCallEndReason, SystemCallEntry } from '@/platform/calls/system-call-ui';
import type { LocalCallEntry, LocalCallView } from '@/services/call/view/local-call-view';

/** Returns the id of the meeting that a push refers to as `ref`. */
export type Links = (ref: string) => string | null;

/** The stage "hint" means that a push has announced the call, but its invite hasn't arrived yet. */
export interface PresentedCall extends Omit<LocalCallEntry, 'stage'> {
  stage: LocalCallEntry['stage'] | 'hint';
}

export interface PresentedCalls {
  calls: PresentedCall[];
  /** The connected call. Null if there is none. */
  live: PresentedCall | null;
}

export interface CallPresentationView {
  domain: LocalCallView;
  /**
   * All calls, also those that only a push has announced. The buttons of the system's call screen
   * can act on any of them.
   */
  calls: PresentedCalls;
  /** The calls that the system's screen should show. */
  systemCalls: PresentedCalls;
}

export interface DesiredSystemCall extends Omit<PresentedCall, 'hosting'> {
  /** False only while an incoming call rings. */
  answered: boolean;
  name: string;
  /** The call is ending. The system's screen may go on showing it, but must not begin to. */
  keepOnly: boolean;
}

export type SystemCallOp =
  | { op: 'link'; ref: string; meetingId: string }
  | { op: 'end'; ref: string; reason: SystemCallEndReason; onlyIfRinging: boolean }
  | { op: 'reportIncoming' | 'startOutgoing'; key: string; isVideo: boolean; name: string }
  | { op: 'update'; ref: string; key: string; isVideo: boolean; name: string }
  | { op: 'answerReady' | 'confirm' | 'reportOutgoingConnected'; ref: string };

export type SeenCall = Pick<PresentedCall, 'kind' | 'dir' | 'stage'>;

/** What is remembered between two comparisons of the app's calls with the system's call screen. */
export interface ReconcileMemo {
  /**
   * Calls that the system was told of, but hasn't accepted or refused yet: their meeting ids, or
   * the references of their pushes if the invites haven't arrived.
   */
  inFlight: Set<string>;
  /** Calls that the system has refused, named as in `inFlight`. The app shows them itself. */
  refused: Set<string>;
  /**
   * The last known state of each call, by meeting id, or by the push's reference until its invite
   * arrives.
   */
  seen: Map<string, SeenCall>;
  /**
   * Whether the system was last told that a call has video, by meeting id, or by the push's
   * reference until the call's invite arrives.
   */
  video: Map<string, boolean>;
  /**
   * The `SystemCallEntry.ref` of each answered call that the system was told is connecting or
   * connected.
   */
  confirmed: Set<string>;
  /** The `SystemCallEntry.ref` of each incoming call that the system was told is connected. */
  readied: Set<string>;
}

/** A single step that follows when the user presses a button on the system's call screen. */
export type SystemActionEffect =
  | { do: 'banner'; action: 'accept' | 'reject'; id: string }
  | { do: 'accept' | 'acceptSecond' | 'deferAccept' | 'reject' | 'hangup'; key: string }
  | { do: 'rejectSecond' | 'markAutoJoin' | 'clearInvite' | 'leave' | 'hostDeclineOnly' }
  | { do: 'end'; ref: string; reason: SystemCallEndReason; onlyIfRinging: boolean }
  | { do: 'suppress'; keys: string[] }
  | { do: 'setMic' | 'setConferenceMic'; on: boolean; ref: string; requestId?: string }
  | { do: 'muteResult'; ok: boolean; ref: string; requestId?: string };

/** All names that a call on the system's call screen has in the app, such as its meeting's id. */
export function aliasesOf({ ref, linked }: SystemCallEntry, links: Links): string[] {
  const names = [ref, linked, links(ref)];
  return [...new Set(names.filter((name) => typeof name === 'string' && name !== ''))] as string[];
}

export const standsFor = (entry: SystemCallEntry, key: string, links: Links): boolean =>
  aliasesOf(entry, links).includes(key);

export const liveOf = (calls: readonly PresentedCall[]): PresentedCall | null =>
  calls.find(({ role, stage }) => role === 'primary' && stage === 'live') ?? null;
