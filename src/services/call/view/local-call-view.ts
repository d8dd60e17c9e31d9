import type { Did } from '@/lib/did';
import type { CallMediaType, CallPhase } from '@/services/call/manager/call-manager-types';
import { INVITE_FRESH_MS } from '@/services/conference/meeting-limits';

/** The state of all stores that know about calls, read at the same moment. */
export interface CallViewSources {
  /** The current 1:1 call, also while it still rings. */
  call: {
    phase: CallPhase;
    meetingId?: string;
    mediaType?: CallMediaType;
    isCaller?: boolean;
    /**
     * Where the user tapped "accept": in the app, or on a notification or the system's call screen.
     * Set from then until the call is connected.
     */
    accepting?: string;
    /**
     * A second 1:1 call that waits for the user's decision. Never set so far, because a second
     * caller gets a busy signal.
     */
    pendingInvite?: {
      meetingId: string;
      mediaType: CallMediaType;
      ts: number;
      ttlMs: number;
      /** What kind of call the user is in while this one waits. */
      over?: 'external' | '1v1';
    };
  };
  /** The group meeting that this device is in or may join. */
  conference: {
    meetingId: string;
    hostDid: Did;
    /** This user, even if they are only invited. Empty while there is no meeting. */
    selfDid: Did;
    /** The meeting is only shown because of an invite. The user hasn't joined it. */
    seededFromInvite: boolean;
    conn: 'idle' | 'connecting' | 'connected' | 'reconnecting';
  };
  /** The invite to a group meeting. With `autoJoin`, this device joins without asking the user. */
  invite: {
    meetingId: string;
    inviterDid: Did;
    mediaType: CallMediaType;
    ts: number;
    autoJoin: boolean;
  } | null;
  /** Returns the id of the meeting that a push refers to as `ref`. */
  links(ref: string): string | null;
}

export interface LocalCallEntry {
  /** The meeting id. */
  key: string;
  kind: '1v1' | 'conf';
  dir: 'in' | 'out';
  stage: 'dialing' | 'ringing' | 'answering' | 'connecting' | 'live' | 'ending';
  isVideo: boolean;
  /** Whether the user is the host. Only set if this device has joined or is joining. */
  hosting?: boolean;
  /** At most one entry is "primary": the call that the user is mainly in. */
  role: 'primary' | 'waiting';
}

/** All calls of this device in one list, so that all parts of the app decide from the same data. */
export interface LocalCallView {
  calls: LocalCallEntry[];
  /** The connected call. Null if there is none. */
  live: LocalCallEntry | null;
}

type Entry = Omit<LocalCallEntry, 'role'>;
type Invite = NonNullable<CallViewSources['invite']>;

/**
 * Lists this device's calls. The connected one is the primary call, or else the first in the list.
 */
export function deriveLocalCallView(sources: CallViewSources, now: number): LocalCallView {
  const entries = [
    currentCall(sources.call),
    joinedMeeting(sources, now),
    otherMeeting(sources, now),
  ].filter((entry) => entry !== null);
  const primary = entries.find(({ stage }) => stage === 'live') ?? entries[0];

  const held = heldCall(sources.call, now);
  if (held && !entries.some(({ key }) => key === held.key)) entries.push(held);

  const calls = entries.map(
    (entry): LocalCallEntry => ({ ...entry, role: entry === primary ? 'primary' : 'waiting' }),
  );
  return {
    calls,
    live: calls.find(({ role, stage }) => role === 'primary' && stage === 'live') ?? null,
  };
}

/**
 * The next time at which the invite to a group meeting or the second 1:1 call expires. The view
 * changes then, although no store does.
 */
export function nextViewDeadline(
  { invite, call: { pendingInvite } }: CallViewSources,
  now: number,
): number | null {
  const lastMoments = [
    invite && invite.ts + INVITE_FRESH_MS,
    pendingInvite && pendingInvite.ts + pendingInvite.ttlMs,
  ];
  const changes = lastMoments.flatMap((last) => (last ? [last + 1] : []));
  const next = Math.min(...changes.filter((change) => change > now));
  return next < Number.POSITIVE_INFINITY ? next : null;
}

function currentCall(call: CallViewSources['call']): Entry | null {
  const { meetingId, mediaType, isCaller, accepting } = call;
  if (!meetingId) return null;

  const entry = (dir: Entry['dir'], stage: Entry['stage']): Entry => ({
    key: meetingId,
    kind: '1v1',
    dir,
    stage,
    isVideo: mediaType === 'video',
  });
  const dir = isCaller ? 'out' : 'in';
  switch (call.phase) {
    case 'calling':
      return entry('out', 'dialing');
    case 'ringing':
      return entry('in', accepting ? 'answering' : 'ringing');
    case 'connecting':
      return entry(dir, 'connecting');
    case 'connected':
    case 'rekeying':
      return entry(dir, 'live');
    case 'ending':
      return entry(dir, 'ending');
    default:
      return null;
  }
}

function heldCall({ pendingInvite }: CallViewSources['call'], now: number): Entry | null {
  if (!pendingInvite?.meetingId || now > pendingInvite.ts + pendingInvite.ttlMs) return null;
  const { meetingId: key, mediaType } = pendingInvite;
  return { key, kind: '1v1', dir: 'in', stage: 'ringing', isVideo: mediaType === 'video' };
}

/**
 * The group meeting that the conference store knows. Until this device connects to it, the invite
 * tells whether it rings or was accepted.
 */
function joinedMeeting({ conference, invite }: CallViewSources, now: number): Entry | null {
  const { meetingId, hostDid, selfDid, conn, seededFromInvite } = conference;
  if (!meetingId) return null;

  const own = invite?.meetingId === meetingId ? invite : null;
  const isIdle = conn === 'idle';
  if (isIdle && own) return invitedMeeting(own, now, seededFromInvite);
  if (isIdle && seededFromInvite) return null;

  const hosting = !!selfDid && selfDid === hostDid;
  return {
    key: meetingId,
    kind: 'conf',
    dir: hosting ? 'out' : 'in',
    stage: isIdle || conn === 'connecting' ? 'connecting' : 'live',
    isVideo: own?.mediaType === 'video',
    hosting,
  };
}

function otherMeeting({ conference, invite }: CallViewSources, now: number): Entry | null {
  const isOther = invite?.meetingId && invite.meetingId !== conference.meetingId;
  return isOther ? invitedMeeting(invite, now, false) : null;
}

/**
 * The meeting of the invite, or null if the invite has expired. An accepted one that is already on
 * the screen doesn't expire.
 */
function invitedMeeting(invite: Invite, now: number, isShown: boolean): Entry | null {
  const { meetingId: key, mediaType, ts, autoJoin } = invite;
  const isFresh = now - ts <= INVITE_FRESH_MS;
  if (!isFresh && !(autoJoin && isShown)) return null;
  const stage = autoJoin ? 'answering' : 'ringing';
  return { key, kind: 'conf', dir: 'in', stage, isVideo: mediaType === 'video' };
}
