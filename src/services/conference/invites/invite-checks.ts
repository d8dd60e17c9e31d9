import { equalBytes } from '@noble/curves/utils.js';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import type { currentCallState } from '@/services/call/device-store/call-store';
import type { CallSignalEvent } from '@/services/call/runtime/ringing-invite';
import type * as ConferenceStore from '@/services/conference/conference-store';
import type { GroupMeetingSession } from '@/services/conference/sessions/group-meeting-session';
import { memberIn } from '@/services/relay/groups/group-members';
import type { InviteWindow, Snapshot } from '@/services/wire/gen/signal-v1-meeting';
import type * as Admissions from './conference-admissions';
import type { GroupMeetingInvite } from './group-invites';
import type { PendingInviteState } from './pending-invite-state';

const ID_LENGTH = 16;
/** How long an invite waits until it is known whether its sender belongs to the group. */
const MEMBERS_MS = 10_000;

export interface InviteCheckPorts {
  admissions: Pick<typeof Admissions, 'conferenceAdmissionConsumed' | 'consumeConferenceAdmission'>;
  conference: Pick<typeof ConferenceStore, 'conferenceState'>;
  isBlocked(did: Did): boolean;
  subscribeContacts(listener: () => void): () => void;
  /** Whether the user's settings allow one of these people to call. */
  mayCall(account: Did, ...callers: readonly Did[]): Promise<boolean>;
  isMyGroup(groupId: string): boolean;
  isPrivateGroup(groupId: string, account: Did): Promise<boolean>;
  /** Whether the user was added to this group without being asked. */
  isUnaskedGroup(account: Did, groupId: string): Promise<boolean>;
  getGroupMembers(groupId: string): Parameters<typeof memberIn>[0];
  /** Downloads the current list of the group's members. */
  refreshGroup(groupId: string, account: Did): Promise<unknown>;
  loadCall(): Promise<{ currentCallState: typeof currentCallState }>;
  serverTimeNow(): number;
}

/** An invite that has arrived and is being checked. */
export interface Arrival {
  /** The signal that contained the invite. */
  event: CallSignalEvent;
  invite: GroupMeetingInvite;
  /** The group in whose name the invite rings. Empty if it rings only in the inviter's name. */
  originGroupId: string;
  inviterDid: Did;
  /** The invited identity. The user may switch to another one while the invite is being checked. */
  account: Did;
}

/** Why an invite must not ring. */
export interface Refusal {
  /** Names the check that refused the invite. This and `details` are only logged. */
  reason: string;
  details?: object;
  /** Whether to remove the notification that a push may have shown for the meeting. */
  removesNotification: boolean;
}

/**
 * Decides whether an invite may ring: it must be genuine and still open, its sender must be allowed
 * to call, and the user must not be busy. Each check returns null if it has no objection.
 */
export function createInviteChecks(state: PendingInviteState, ports: InviteCheckPorts) {
  const { admissions, conference, serverTimeNow } = ports;

  function speaksFor(groupId: string, inviterDid: Did): boolean {
    const members = ports.getGroupMembers(groupId);
    return members.length === 0 || memberIn(members, inviterDid)?.status === 'active';
  }

  /**
   * Whether the invite may ring, because the inviter may call or the user is a member of its group.
   * If the user was added to the group without being asked, the group's owner must also be allowed
   * to call.
   */
  async function mayInvite({ originGroupId, inviterDid, account }: Arrival): Promise<boolean> {
    if (!ports.isMyGroup(originGroupId)) return ports.mayCall(account, inviterDid);
    if (!(await ports.isUnaskedGroup(account, originGroupId))) return true;
    const owners = ports.getGroupMembers(originGroupId).filter(({ role }) => role === 'owner');
    return ports.mayCall(account, inviterDid, ...owners.map(({ memberRef }) => memberRef));
  }

  /**
   * Checks that the user is in no meeting and hasn't accepted another invite, and that the invite's
   * meeting doesn't ring already.
   */
  function checkMeetings({ meetingId }: GroupMeetingInvite): Refusal | null {
    const current = conference.conferenceState();
    if (current.meetingId && !current.seededFromInvite) {
      const same = current.meetingId === meetingId;
      return { reason: 'already-in-meeting', details: { same }, removesNotification: !same };
    }
    const pending = state.pendingInvite();
    if (!pending) return null;
    // Another invite to the meeting that already rings is refused, even if it names another server.
    // That server may be false, and checking the invite would send it a signed request to join.
    const same = pending.invite.meetingId === meetingId;
    if (!same && state.answeredAt(pending) === undefined) return null;
    return { reason: 'duplicate-or-answering', details: { same }, removesNotification: false };
  }

  return {
    /**
     * Returns the group in whose name an invite rings. Returns "" if the inviter isn't a member,
     * because strangers must not use the group's name. If no members are known, every inviter
     * counts as one.
     */
    async originOf(groupId: string, inviterDid: Did, account: Did): Promise<string> {
      // Private groups have no meetings, so an invite that names a private group counts as the
      // inviter's own. If it counted as the group's, it would ring even if only contacts may call,
      // and so tell the inviter that this user belongs to the group.
      if (groupId && (await ports.isPrivateGroup(groupId, account))) return '';
      // The inviter may have joined the group while this phone was asleep, so the list of members
      // is fetched again. A new phone has none yet, and a stranger could use that.
      const isKnown = ports.getGroupMembers(groupId).length > 0 && speaksFor(groupId, inviterDid);
      if (!isKnown && ports.isMyGroup(groupId)) {
        await limitTime(
          ports.refreshGroup(groupId, account),
          MEMBERS_MS,
          () => new Error('late'),
        ).catch(logFailure('[conference-invite] members not refreshed:'));
      }
      return speaksFor(groupId, inviterDid) ? groupId : '';
    },

    /**
     * Checks everything about an invite that doesn't need the media server, except whether the user
     * is in a call: see `checkCalls`.
     */
    async checkOnDevice(arrival: Arrival): Promise<Refusal | null> {
      const { invite, inviterDid, account } = arrival;
      if (ports.isBlocked(inviterDid)) {
        return { reason: 'inviter-blocked', removesNotification: true };
      }
      if (!(await mayInvite(arrival))) {
        return { reason: 'inviter-may-not-call', removesNotification: true };
      }
      // Nobody is invited to their own meeting. As its host, this device would tell the group in the
      // user's name that it has ended.
      if (bodyOf(invite.hostDid) === bodyOf(account)) {
        return { reason: 'own-meeting', removesNotification: true };
      }
      if (admissions.conferenceAdmissionConsumed(invite)) {
        return { reason: 'admission-consumed', removesNotification: true };
      }
      const { isValid, details } = checkWindow(arrival, serverTimeNow());
      if (!isValid) return { reason: 'invalid-window', details, removesNotification: false };

      const press = state.peekPress(arrival);
      const isRejected =
        press?.kind === 'reject' && press.at >= Number(invite.inviteWindow?.startedAtMs);
      if (!isRejected) return checkMeetings(invite);
      await admissions.consumeConferenceAdmission(invite);
      return { reason: 'rejected-before-arrival', removesNotification: true };
    },

    checkMeetings,

    /** Checks that the user isn't in a call. */
    async checkCalls(): Promise<Refusal | null> {
      const { currentCallState } = await ports.loadCall();
      const { phase } = currentCallState();
      if (phase === 'idle' || phase === 'ended') return null;
      return { reason: 'busy-in-call', details: { phase }, removesNotification: true };
    },

    /** Checks that the media server still expects the user's answer to the invite. */
    async checkWithServer(
      invite: GroupMeetingInvite,
      session: GroupMeetingSession,
    ): Promise<Refusal | null> {
      const snapshot = session.channel.getSnapshot();
      const expired = session.channel.serverNow() > Number(invite.inviteWindow?.deadlineMs);
      if (expired || !holdsWindow(snapshot, invite)) {
        const windows = snapshot?.invitations.length ?? -1;
        const details = { snapshot: !!snapshot, expired, windows };
        return { reason: 'window-not-in-snapshot', details, removesNotification: false };
      }
      if (!session.otherDeviceJoined() && !session.ownMember()) return null;
      await admissions.consumeConferenceAdmission(invite);
      const details = { otherDevice: session.otherDeviceJoined() };
      return { reason: 'joined-elsewhere', details, removesNotification: true };
    },
  };
}

/** Checks whether the invite is complete, not expired, and made by its sender for this user. */
function checkWindow({ invite, inviterDid, account }: Arrival, now: number) {
  const { sfuApiUrl, instanceId, inviteWindow: window } = invite;
  const inviterOk = window?.inviter?.did === inviterDid;
  const inviteeOk = window?.inviteeDids.includes(account) ?? false;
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

/**
 * Whether the meeting's snapshot from the media server contains the invite's "window": its id,
 * inviter and times.
 */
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

/** Whether both describe the same invite. Only their lists of invitees may differ. */
const isSameWindow = (a: InviteWindow, b: InviteWindow): boolean =>
  equalBytes(a.inviteId, b.inviteId) &&
  a.startedAtMs === b.startedAtMs &&
  a.deadlineMs === b.deadlineMs &&
  a.acceptUntilMs === b.acceptUntilMs &&
  a.inviter !== undefined &&
  b.inviter !== undefined &&
  a.inviter.did === b.inviter.did &&
  equalBytes(a.inviter.deviceId, b.inviter.deviceId);
