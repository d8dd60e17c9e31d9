import { equalBytes } from '@noble/curves/utils.js';
import { canonicalDid, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createTaskLimit } from '@/lib/task-limit';
import type { currentCallState } from '@/services/call/device-store/call-store';
import { CHECKED_AT_ONCE } from '@/services/call/manager/call-manager-limits';
import type { CallSignalEvent, RingingInvite } from '@/services/call/runtime/ringing-invite';
import type { callEventIngress } from '@/services/call/signals/call-event-ingress';
import type * as ConferenceStore from '@/services/conference/conference-store';
import type * as ConferenceSessions from '@/services/conference/sessions/conference-sessions';
import type { ConferenceSession } from '@/services/conference/sessions/create-conference-session';
import { MeetingChannelError } from '@/services/meeting/meeting-error';
import { isTerminalSnapshot } from '@/services/meeting/meeting-frames';
import { memberIn } from '@/services/relay/groups/messages/group-members';
import {
  type InviteWindow,
  ResultCode,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import type * as Admissions from './conference-admissions';
import { type GroupMeetingInvite, meetingOf, readGroupInvite } from './group-invites';
import {
  INVITE_FRESH_MS,
  type PendingConferenceInvite,
  type PendingInviteState,
} from './pending-invite-state';

const ID_LENGTH = 16;

/** Errors of the media server that mean that the invite is no longer valid. */
const GONE: readonly unknown[] = [
  ResultCode.RESULT_CODE_ENDED,
  ResultCode.RESULT_CODE_NOT_FOUND,
  ResultCode.RESULT_CODE_BUSY,
];

export interface InviteIntakePorts {
  admissions: Pick<typeof Admissions, 'conferenceAdmissionConsumed' | 'consumeConferenceAdmission'>;
  conference: Pick<typeof ConferenceStore, 'conferenceState'>;
  sessions: Pick<typeof ConferenceSessions, 'closeConferenceSession' | 'openConferenceSession'>;
  isBlocked(did: Did): boolean;
  /** Whether the user's settings allow this person to call. */
  mayCall(account: Did, did: Did): Promise<boolean>;
  isMyGroup(groupId: string): boolean;
  isPrivateGroup(groupId: string, account: Did): Promise<boolean>;
  /** Whether the user was added to this group without being asked. */
  isUnaskedGroup(account: Did, groupId: string): Promise<boolean>;
  getGroupMembers(groupId: string): Parameters<typeof memberIn>[0];
  /** Downloads the current list of the group's members. */
  refreshGroup(groupId: string, account: Did): Promise<unknown>;
  loadCall(): Promise<{ currentCallState: typeof currentCallState }>;
  loadIngress(): Promise<{
    callEventIngress: Pick<typeof callEventIngress, 'noteVerifiedGroupInvite'>;
  }>;
  serverTimeNow(): number;
  /** Resolves when the identity's chats and groups are read, to whether it is still signed in. */
  isAccountLoaded(account: Did): Promise<boolean>;
  /** Returns where the identity's ringing invite is stored in case the app ends. */
  openRingingInvite(account: Did): RingingInvite;
}

export type PendingInviteIntake = ReturnType<typeof createPendingInviteIntake>;

/**
 * An invite that is being checked. After each wait, check that `account`, the identity that was
 * invited, is still signed in.
 */
interface Arrival {
  event: CallSignalEvent;
  invite: GroupMeetingInvite;
  originGroupId: string;
  inviterDid: Did;
  account: Did;
}

/**
 * Checks invites, and lets them ring only after the media server has confirmed them:
 *
 *   invite → may it ring here? → channel of the meeting → is the invite open there? → pending
 *                   └── if the data on this device forbid it: read group and contacts again, once
 *
 * Invites are checked side by side, so that none can hold up another. A confirmed one replaces the
 * invite to another meeting that nobody has answered yet.
 */
export function createPendingInviteIntake(state: PendingInviteState, ports: InviteIntakePorts) {
  const { admissions, conference, sessions, serverTimeNow } = ports;
  const checks = createTaskLimit(CHECKED_AT_ONCE);
  /** The invites that a media server is being asked to confirm. */
  const arriving = new Set<Arrival>();
  let isReceiving = false;
  /** Where the invite that rings is stored. Null before anybody has signed in. */
  let ringing: RingingInvite | null = null;

  function skip(invite: GroupMeetingInvite, reason: string, details: object = {}): void {
    const about = { reason, mid: invite.meetingId.slice(0, 8), ...details };
    console.log('[conference-invite] invite not surfaced', about);
  }

  /** The invites that ring or may ring soon. */
  const liveInvites = (): GroupMeetingInvite[] =>
    [state.pendingInvite(), ...arriving].flatMap((live) => live?.invite ?? []);

  /**
   * Removes the meeting's notification, unless the user is in the meeting or another invite to it
   * could ring. Otherwise a stranger could remove it with a false invite to the same meeting.
   */
  function withdraw(arrival: Arrival): void {
    arriving.delete(arrival);
    const { meetingId } = arrival.invite;
    const current = conference.conferenceState();
    const isJoined = current.meetingId === meetingId && !current.seededFromInvite;
    const isNeeded = isJoined || liveInvites().some((live) => live.meetingId === meetingId);
    if (isNeeded || state.account() !== arrival.account) return;
    state.withdrawPlaceholder(meetingId);
    ringing?.forget(meetingId);
  }

  /** Closes the session of an invite that doesn't ring, unless other invites use it too. */
  async function release(invite: GroupMeetingInvite, conference: ConferenceSession): Promise<void> {
    const { meetingId, sfuApiUrl } = invite;
    const isShared = liveInvites().some(
      (live) => live.meetingId === meetingId && live.sfuApiUrl === sfuApiUrl,
    );
    if (!isShared) await sessions.closeConferenceSession(meetingOf(invite), conference);
  }

  /**
   * Whether the invite may ring because the user is a member of its group. If somebody has added
   * the user unasked, the user must also allow calls from the group's owner.
   */
  async function mayCallHere({ originGroupId, account }: Arrival): Promise<boolean> {
    if (!ports.isMyGroup(originGroupId)) return false;
    if (!(await ports.isUnaskedGroup(account, originGroupId))) return true;
    const owner = ports.getGroupMembers(originGroupId).find(({ role }) => role === 'owner');
    return owner !== undefined && (await ports.mayCall(account, owner.memberRef));
  }

  /** Whether the invite may ring, as far as this device can tell without the media server. */
  async function passes(arrival: Arrival): Promise<boolean> {
    const { invite, inviterDid, account } = arrival;
    const { meetingId, inviteWindow } = invite;
    if (ports.isBlocked(inviterDid)) {
      withdraw(arrival);
      skip(invite, 'inviter-blocked');
      return false;
    }
    if (!(await mayCallHere(arrival)) && !(await ports.mayCall(account, inviterDid))) {
      withdraw(arrival);
      skip(invite, 'inviter-may-not-call');
      return false;
    }
    if (admissions.conferenceAdmissionConsumed(invite)) {
      withdraw(arrival);
      skip(invite, 'admission-consumed');
      return false;
    }
    const facts = windowFacts(invite, inviterDid, account, serverTimeNow());
    if (!facts.isValid) {
      skip(invite, 'invalid-window', facts.details);
      return false;
    }
    const press = state.peekPress(meetingId);
    if (press?.kind === 'reject' && press.at >= Number(inviteWindow?.startedAtMs)) {
      await admissions.consumeConferenceAdmission(invite);
      withdraw(arrival);
      skip(invite, 'rejected-before-arrival');
      return false;
    }
    return hasRoomFor(arrival);
  }

  /** Whether the user is in no meeting, has answered no invite, and this meeting doesn't ring yet. */
  function hasRoomFor(arrival: Arrival): boolean {
    const { invite } = arrival;
    const current = conference.conferenceState();
    if (current.meetingId && !current.seededFromInvite) {
      const same = current.meetingId === invite.meetingId;
      if (!same) withdraw(arrival);
      skip(invite, 'already-in-meeting', { same });
      return false;
    }
    const pending = state.pendingInvite();
    if (!pending) return true;
    // Skips another invite to the meeting that already rings, even if it names another server. That
    // server may be false, and checking the invite would send it a signed request to join.
    const same = pending.invite.meetingId === invite.meetingId;
    const isSettled = same || state.answeredAt(pending) !== undefined;
    if (isSettled) skip(invite, 'duplicate-or-answering', { same });
    return !isSettled;
  }

  function speaksFor(groupId: string, inviterDid: Did): boolean {
    const members = ports.getGroupMembers(groupId);
    return members.length === 0 || memberIn(members, inviterDid)?.status === 'active';
  }

  /**
   * The group in whose name an invite rings. Empty for strangers, who must not use the group's
   * name.
   */
  async function originOf(groupId: string, inviterDid: Did, account: Did): Promise<string> {
    // Private groups have no meetings, so an invite that names a private group counts as the
    // inviter's own. If it counted as the group's, it would ring even if only contacts may call,
    // and so tell the inviter that this user belongs to the group.
    if (groupId && (await ports.isPrivateGroup(groupId, account))) return '';
    // The inviter may have joined the group while this phone was asleep, so the list of members is
    // fetched again.
    if (!speaksFor(groupId, inviterDid) && ports.isMyGroup(groupId)) {
      await ports
        .refreshGroup(groupId, account)
        .catch(logFailure('[conference-invite] members not refreshed:'));
    }
    return speaksFor(groupId, inviterDid) ? groupId : '';
  }

  async function isFreeOfCalls(arrival: Arrival): Promise<boolean> {
    const { invite, account } = arrival;
    const { currentCallState } = await ports.loadCall();
    if (state.account() !== account || !isReceiving) {
      skip(invite, 'account-changed');
      return false;
    }
    const { phase } = currentCallState();
    if (phase === 'idle' || phase === 'ended') return true;
    withdraw(arrival);
    skip(invite, 'busy-in-call', { phase });
    return false;
  }

  async function attend(arrival: Arrival): Promise<ConferenceSession> {
    try {
      return await sessions.openConferenceSession(meetingOf(arrival.invite));
    } catch (error) {
      if (error instanceof MeetingChannelError && GONE.includes(error.code)) withdraw(arrival);
      throw error;
    }
  }

  /** Whether the check of this invite was canceled, because another identity has signed in. */
  function isCanceled(arrival: Arrival): boolean {
    if (arriving.has(arrival)) return false;
    skip(arrival.invite, 'account-changed');
    return true;
  }

  /** Whether the media server still expects an answer from this user. */
  async function isWanted(arrival: Arrival, { session }: ConferenceSession): Promise<boolean> {
    const { invite } = arrival;
    const snapshot = session.channel.getSnapshot();
    const expired = session.channel.serverNow() > Number(invite.inviteWindow?.deadlineMs);
    if (expired || !holdsWindow(snapshot, invite)) {
      const windows = snapshot?.invitations.length ?? -1;
      skip(invite, 'window-not-in-snapshot', { snapshot: !!snapshot, expired, windows });
      return false;
    }
    if (!session.otherDeviceJoined() && !session.ownMember()) return true;
    await admissions.consumeConferenceAdmission(invite);
    withdraw(arrival);
    skip(invite, 'joined-elsewhere', { otherDevice: session.otherDeviceJoined() });
    return false;
  }

  /** Lets the invite ring if the media server confirms it. Returns whether it rings. */
  async function ring(arrival: Arrival, conference: ConferenceSession): Promise<boolean> {
    const { invite, originGroupId, inviterDid, account } = arrival;
    const { session } = conference;
    if (isCanceled(arrival) || !(await isWanted(arrival, conference))) return false;
    const { callEventIngress } = await ports.loadIngress();
    await callEventIngress.noteVerifiedGroupInvite(account, invite.meetingId);
    if (isCanceled(arrival) || !hasRoomFor(arrival)) return false;

    // The old invite is removed only after the media server has confirmed the new meeting.
    // Otherwise an invite to an invented meeting could stop a real one from ringing.
    state.clearPendingInvite();
    state.observe(session);
    const hostDid = session.channel.getSnapshot()?.ownerDid ?? invite.hostDid;
    const noted = { ...invite, hostDid, ts: Number(invite.inviteWindow?.startedAtMs) };
    state.noteInvite({ invite: noted, originGroupId, inviterDid }, session.channel.serverNow());
    const record = state.pendingInvite();
    if (record?.invite !== noted) {
      skip(invite, 'noteInvite-declined');
      return false;
    }
    ringing?.keep(arrival.event);
    watch(record, conference);
    return true;
  }

  async function take(arrival: Arrival): Promise<void> {
    const { invite, inviterDid } = arrival;
    if (!(await passes(arrival)) || !(await isFreeOfCalls(arrival))) return;

    // Limits how many invites from one person are checked with media servers at once. Servers that
    // never answer would otherwise use up all connections.
    const endCheck = checks.take(inviterDid);
    if (!endCheck) return skip(invite, 'too-many-at-once');
    arriving.add(arrival);
    try {
      const conference = await attend(arrival).finally(endCheck);
      if (await ring(arrival, conference)) return;
      arriving.delete(arrival);
      await release(invite, conference);
    } finally {
      arriving.delete(arrival);
    }
  }

  /** Removes the invite if it is answered on another device or too late, or if the meeting ends. */
  function watch({ invite }: PendingConferenceInvite, { session }: ConferenceSession): void {
    const { meetingId, inviteWindow } = invite;
    const { channel } = session;
    const current = () => {
      const record = state.pendingInvite();
      return record?.invite === invite ? record : null;
    };

    function update(): void {
      const record = current();
      if (!record) return;
      const snapshot = channel.getSnapshot();
      if (session.otherDeviceJoined()) {
        state.noteAnsweredElsewhere(record);
        state.takePress(meetingId);
        admissions
          .consumeConferenceAdmission(invite)
          .catch(logFailure('[conference] admission persistence failed'));
      } else if (!(snapshot && isTerminalSnapshot(snapshot)) && channel.getStatus() !== 'closed') {
        return;
      }
      state.withdrawPlaceholder(meetingId);
      state.clearPendingInvite();
    }

    const leftMs = Math.max(0, Number(inviteWindow?.deadlineMs) - channel.serverNow());
    // The inviter chooses the server, and could make it name a very late deadline.
    const ringMs = Math.min(leftMs, INVITE_FRESH_MS);
    const timer = setTimeout(() => {
      const record = current();
      if (record && state.answeredAt(record) === undefined) state.clearPendingInvite();
    }, ringMs + 1);
    const stops = [channel.subscribe(update), channel.subscribeStatus(update)];
    state.whenDropped(() => {
      ringing?.forget(meetingId);
      clearTimeout(timer);
      for (const stop of stops) stop();
    });
    update();
  }

  /** Starts checking an invite in the background. */
  function receiveInvite(event: CallSignalEvent): void {
    const invite = readGroupInvite(event);
    if (!invite) return;
    const account = state.account();
    if (!account || !isReceiving) {
      skip(invite, 'not-receiving', { account: account !== null, enabled: isReceiving });
      return;
    }
    const inviterDid = event.peerDid;
    originOf(invite.groupId ?? '', inviterDid, account)
      .then((originGroupId) => take({ event, invite, originGroupId, inviterDid, account }))
      .catch(logFailure('[conference-invite] observer preparation failed'));
  }

  /** Checks the invite again that was ringing when the app ended. */
  async function ringOn(account: Did, { restore }: RingingInvite): Promise<void> {
    const event = await restore();
    // Whether the inviter may call depends on the user's groups, so these must be read first.
    if (event && (await ports.isAccountLoaded(account))) receiveInvite(event);
  }

  return {
    receiveInvite,
    release,
    watch,

    isReceiving: (): boolean => isReceiving,
    /** Accepts invites for this identity, also the one that was ringing when the app ended. */
    startReceiving(account: Did): void {
      isReceiving = true;
      ringing = ports.openRingingInvite(account);
      ringOn(account, ringing).catch(logFailure('[conference-invite] does not ring on:'));
    },
    /**
     * Stops accepting invites to group meetings. Also cancels those that are still being checked.
     */
    stopReceiving(): void {
      isReceiving = false;
      arriving.clear();
    },
  };
}

function windowFacts(
  { sfuApiUrl, instanceId, inviteWindow: window }: GroupMeetingInvite,
  inviterDid: Did,
  account: Did,
  now: number,
) {
  const inviterOk = window?.inviter?.did === canonicalDid(inviterDid);
  const inviteeOk = window?.inviteeDids.includes(canonicalDid(account)) ?? false;
  const expired = window !== undefined && now > Number(window.deadlineMs);
  const isWhole =
    !!sfuApiUrl && instanceId?.length === ID_LENGTH && window?.inviteId.length === ID_LENGTH;
  return {
    isValid: isWhole && inviterOk && inviteeOk && !expired,
    details: {
      sfuUrl: !!sfuApiUrl,
      instanceLen: instanceId?.length ?? -1,
      window: window !== undefined,
      ...{ inviterOk: window !== undefined && inviterOk, inviteeOk, expired },
    },
  };
}

function holdsWindow(
  snapshot: Snapshot | undefined,
  { instanceId, inviteWindow: window }: GroupMeetingInvite,
): boolean {
  if (!snapshot || !instanceId || !window) return false;
  return (
    equalBytes(snapshot.instanceId, instanceId) &&
    snapshot.invitations.some((open) => isSameWindow(open, window))
  );
}

/** Whether both describe the same invitation. Only the list of invitees may differ. */
const isSameWindow = (a: InviteWindow, b: InviteWindow): boolean =>
  equalBytes(a.inviteId, b.inviteId) &&
  a.startedAtMs === b.startedAtMs &&
  a.deadlineMs === b.deadlineMs &&
  a.acceptUntilMs === b.acceptUntilMs &&
  a.inviter !== undefined &&
  b.inviter !== undefined &&
  a.inviter.did === b.inviter.did &&
  equalBytes(a.inviter.deviceId, b.inviter.deviceId);
