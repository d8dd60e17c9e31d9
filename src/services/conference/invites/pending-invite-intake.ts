import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import type { CallSignalEvent, RingingInvite } from '@/services/call/runtime/ringing-invite';
import type { callEventIngress } from '@/services/call/signals/call-event-ingress';
import type { takeServerCheck } from '@/services/call/signals/server-checks';
import { INVITE_FRESH_MS } from '@/services/conference/meeting-limits';
import type { ConferenceSession } from '@/services/conference/sessions/conference-session';
import type * as ConferenceSessions from '@/services/conference/sessions/conference-sessions';
import { MeetingChannelError } from '@/services/meeting/meeting-error';
import { isTerminalSnapshot } from '@/services/meeting/meeting-frames';
import { ResultCode } from '@/services/wire/gen/signal-v1-meeting';
import { type GroupMeetingInvite, meetingOf, readGroupInvite } from './group-invites';
import {
  type Arrival,
  createInviteChecks,
  type InviteCheckPorts,
  type Refusal,
} from './invite-checks';
import type { PendingConferenceInvite, PendingInviteState } from './pending-invite-state';

/** The media server's errors that mean that an invite is no longer valid. */
const GONE: readonly unknown[] = [
  ResultCode.RESULT_CODE_ENDED,
  ResultCode.RESULT_CODE_NOT_FOUND,
  ResultCode.RESULT_CODE_BUSY,
];

/** How long an invite waits until the user's groups are read. */
const GROUPS_MS = 3000;

export interface InviteIntakePorts extends InviteCheckPorts {
  takeServerCheck: typeof takeServerCheck;
  sessions: Pick<typeof ConferenceSessions, 'closeConferenceSession' | 'openConferenceSession'>;
  loadIngress(): Promise<{
    callEventIngress: Pick<typeof callEventIngress, 'noteVerifiedGroupInvite'>;
  }>;
  /** Waits until the identity's chats and groups are read. False if it isn't signed in any more. */
  isAccountLoaded(account: Did): Promise<boolean>;
  /** Opens the storage that keeps the identity's ringing invite in case the app ends. */
  openRingingInvite(account: Did): RingingInvite;
}

export type PendingInviteIntake = ReturnType<typeof createPendingInviteIntake>;

/**
 * Receives invites, and lets them ring only after the media server has confirmed them:
 *
 *   received → may it ring here? → connect to its media server → is it open there? → rings
 *
 * Invites are checked side by side, so that none can hold up another. A confirmed invite replaces
 * one to another meeting that the user hasn't answered yet.
 */
export function createPendingInviteIntake(state: PendingInviteState, ports: InviteIntakePorts) {
  const { admissions, conference, sessions } = ports;
  const checks = createInviteChecks(state, ports);
  /** The invites that are being checked with their media servers. */
  const arriving = new Set<Arrival>();
  let isReceiving = false;
  /** The storage of the ringing invite. Null until an identity has signed in. */
  let ringing: RingingInvite | null = null;

  function skip(invite: GroupMeetingInvite, reason: string, details: object = {}): void {
    const about = { reason, mid: invite.meetingId.slice(0, 8), ...details };
    console.log('[conference-invite] invite not surfaced', about);
  }

  /** The invites that ring or may ring soon. */
  const liveInvites = (): GroupMeetingInvite[] =>
    [state.pendingInvite(), ...arriving].flatMap((live) => live?.invite ?? []);

  /**
   * Removes the meeting's notification, unless the user is in the meeting, or another invite to it
   * rings or is still being checked. Otherwise a stranger could remove it with a false invite to
   * the same meeting.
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
   * Whether a check has refused the invite. If so, the reason is logged, and the notification is
   * removed if the refusal says so.
   */
  function isRefused(arrival: Arrival, refusal: Refusal | null): boolean {
    if (!refusal) return false;
    if (refusal.removesNotification) withdraw(arrival);
    skip(arrival.invite, refusal.reason, refusal.details);
    return true;
  }

  /**
   * Connects to the invite's media server. If the server says that the invite is no longer valid,
   * the notification is removed.
   */
  async function connect(arrival: Arrival): Promise<ConferenceSession> {
    try {
      return await sessions.openConferenceSession(meetingOf(arrival.invite));
    } catch (error) {
      if (error instanceof MeetingChannelError && GONE.includes(error.code)) withdraw(arrival);
      throw error;
    }
  }

  /**
   * Whether the check of this invite was canceled, because its identity isn't signed in any more.
   */
  function isCanceled(arrival: Arrival): boolean {
    if (arriving.has(arrival)) return false;
    skip(arrival.invite, 'account-changed');
    return true;
  }

  /** Lets the invite ring if the media server confirms it. Returns whether it rings. */
  async function ring(arrival: Arrival, conference: ConferenceSession): Promise<boolean> {
    const { invite, originGroupId, inviterDid, account } = arrival;
    const { session } = conference;
    if (isCanceled(arrival)) return false;
    if (isRefused(arrival, await checks.checkWithServer(invite, session))) return false;
    const { callEventIngress } = await ports.loadIngress();
    await callEventIngress.noteVerifiedGroupInvite(account, invite.meetingId);
    if (isCanceled(arrival) || isRefused(arrival, checks.checkMeetings(invite))) return false;

    // The old invite is removed only after the media server has confirmed the new meeting.
    // Otherwise an invite to an invented meeting could stop a real one from ringing.
    state.clearPendingInvite();
    state.observe(session);
    // The invite's age is told by the media server, whose clock may differ from all others.
    const ageMs = session.channel.serverNow() - Number(invite.inviteWindow?.startedAtMs);
    const noted = { ...invite, ts: ports.serverTimeNow() - Math.max(0, ageMs) };
    state.noteInvite({ invite: noted, originGroupId, inviterDid });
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
    const { invite, inviterDid, account } = arrival;
    if (isRefused(arrival, await checks.checkOnDevice(arrival))) return;
    const callRefusal = await checks.checkCalls();
    if (state.account() !== account || !isReceiving) return skip(invite, 'account-changed');
    if (isRefused(arrival, callRefusal)) return;

    const endCheck = ports.takeServerCheck(inviterDid);
    if (!endCheck) return skip(invite, 'too-many-at-once');
    arriving.add(arrival);
    try {
      const conference = await connect(arrival).finally(endCheck);
      if (await ring(arrival, conference)) return;
      arriving.delete(arrival);
      await release(invite, conference);
    } finally {
      arriving.delete(arrival);
    }
  }

  /**
   * Removes the invite if another device answers it, if the user doesn't answer in time or blocks
   * the inviter, or if the meeting ends.
   */
  function watch({ invite }: PendingConferenceInvite, { session }: ConferenceSession): void {
    const { meetingId, inviteWindow } = invite;
    const { channel } = session;
    const current = () => {
      const record = state.pendingInvite();
      return record?.invite === invite ? record : null;
    };

    /** Whether the meeting is over, or the user has blocked the inviter instead of answering. */
    function isOver(record: PendingConferenceInvite): boolean {
      const snapshot = channel.getSnapshot();
      const isAnswered = record.autoJoin || state.answeredAt(record) !== undefined;
      return (
        (snapshot !== undefined && isTerminalSnapshot(snapshot)) ||
        channel.getStatus() === 'closed' ||
        (!isAnswered && ports.isBlocked(record.inviterDid))
      );
    }

    function update(): void {
      const record = current();
      if (!record) return;
      if (session.otherDeviceJoined()) {
        state.noteAnsweredElsewhere(record);
        state.takePress(record);
        admissions
          .consumeConferenceAdmission(invite)
          .catch(logFailure('[conference] admission persistence failed'));
      } else if (!isOver(record)) return;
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
    const stops = [
      channel.subscribe(update),
      channel.subscribeStatus(update),
      ports.subscribeContacts(update),
    ];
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
    // If a push has just started the app, the groups are still being read. Without them, the invite
    // would lose its group, and the user's answer on the push's notification wouldn't fit it.
    Promise.race([ports.isAccountLoaded(account), pause(GROUPS_MS)])
      .then(() => checks.originOf(invite.groupId ?? '', inviterDid, account))
      .then((originGroupId) => take({ event, invite, originGroupId, inviterDid, account }))
      .catch(logFailure('[conference-invite] observer preparation failed'));
  }

  /** Checks the invite that was ringing when the app ended, so that it can go on ringing. */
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
    /** Starts accepting invites. One that was ringing when the app ended can go on ringing. */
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
