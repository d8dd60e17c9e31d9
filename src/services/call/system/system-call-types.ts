import type { SystemCallEndReason, SystemCallEntry } from '@/platform/calls/system-call-ui';
import type { LocalCallEntry, LocalCallView } from '@/services/call/view/local-call-view';

/** The meeting that a pushed reference is linked to. */
export type Links = (ref: string) => string | null;

/** "hint": a push has announced the call, whose invite isn't here yet. */
export interface PresentedCall extends Omit<LocalCallEntry, 'stage'> {
  stage: LocalCallEntry['stage'] | 'hint';
}

export interface PresentedCalls {
  calls: PresentedCall[];
  /** The primary call, if people talk in it. */
  live: PresentedCall | null;
}

export interface CallPresentationView {
  domain: LocalCallView;
  /** All calls, announced ones too. What the user does on the system's screen is about one of them. */
  calls: PresentedCalls;
  /** Those that belong on the system's screen. */
  systemCalls: PresentedCalls;
}

export interface DesiredSystemCall extends Omit<PresentedCall, 'hosting'> {
  /** False for a call that is to ring there. */
  answered: boolean;
  name: string;
  /** On its way out: it may stay, but isn't reported any more. */
  keepOnly: boolean;
}

export type SystemCallOp =
  | { op: 'link'; ref: string; meetingId: string }
  | { op: 'end'; ref: string; reason: SystemCallEndReason; onlyIfRinging: boolean }
  | { op: 'reportIncoming' | 'startOutgoing'; key: string; isVideo: boolean; name: string }
  | { op: 'update'; ref: string; key: string; isVideo: boolean; name: string }
  | { op: 'answerReady' | 'confirm' | 'reportOutgoingConnected'; ref: string };

export type SeenCall = Pick<PresentedCall, 'kind' | 'dir' | 'stage'>;

/** What is remembered from one comparison to the next. */
export interface ReconcileMemo {
  /** Keys of calls that were reported, and about which the system hasn't answered yet. */
  inFlight: Set<string>;
  /** Keys that the system didn't take. The app shows these calls itself. */
  refused: Set<string>;
  /** How each call was last shown. */
  seen: Map<string, SeenCall>;
  /** What the system was last told of a call's picture. */
  video: Map<string, boolean>;
  /** References that were confirmed or reported connected. */
  confirmed: Set<string>;
  /** References whose answer was said to be live. */
  readied: Set<string>;
}

/** What follows from one action of the user. */
export type SystemActionEffect =
  | { do: 'banner'; action: 'accept' | 'reject'; id: string }
  | { do: 'accept' | 'acceptSecond' | 'deferAccept' | 'reject' | 'hangup'; key: string }
  | { do: 'rejectSecond' | 'markAutoJoin' | 'clearInvite' | 'leave' | 'hostDeclineOnly' }
  | { do: 'end'; ref: string; reason: SystemCallEndReason; onlyIfRinging: boolean }
  | { do: 'suppress'; keys: string[] }
  | { do: 'setMic' | 'setConferenceMic'; on: boolean; ref: string; requestId?: string }
  | { do: 'muteResult'; ok: boolean; ref: string; requestId?: string };

/** All names under which the system knows a call. */
export function aliasesOf({ ref, linked }: SystemCallEntry, links: Links): string[] {
  const names = [ref, linked, links(ref)];
  return [...new Set(names.filter((name) => typeof name === 'string' && name !== ''))] as string[];
}

export const standsFor = (entry: SystemCallEntry, key: string, links: Links): boolean =>
  aliasesOf(entry, links).includes(key);

export const liveOf = (calls: readonly PresentedCall[]): PresentedCall | null =>
  calls.find(({ role, stage }) => role === 'primary' && stage === 'live') ?? null;
