import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import type { ArrivedCall } from '@/services/call/signals/announced-call';
import type { callEventIngress } from '@/services/call/signals/call-event-ingress';
import type { sameCallRef } from '@/services/call/signals/call-ref-links';
import type { IncomingCallHints } from '@/services/call/signals/incoming-call-hints';
import type * as MeetingAnswers from '@/services/call/signals/meeting-answers';
import type * as ConferenceStore from '@/services/conference/conference-store';
import type { ConferenceState } from '@/services/conference/conference-store';
import { INVITE_FRESH_MS } from '@/services/conference/meeting-limits';
import type * as ConferenceSessions from '@/services/conference/sessions/conference-sessions';
import type { GroupMeetingSession } from '@/services/conference/sessions/group-meeting-session';
import type * as Admissions from './conference-admissions';
import { type GroupMeetingInvite, meetingOf } from './group-invites';

/**
 * An invite that waits for the user's answer. This record is never changed, but replaced by a new
 * one with the same `invite`.
 */
export interface PendingConferenceInvite {
  invite: GroupMeetingInvite;
  /** The group in whose name the invite rings. Empty if it rings only in the inviter's name. */
  originGroupId: string;
  inviterDid: Did;
  /** Whom the user had invited to the meeting before the page was reloaded. */
  invited?: readonly Did[];
  /**
   * Whether the screen joins without asking: the user has accepted outside the app, or was in the
   * meeting before the page was reloaded.
   */
  autoJoin: boolean;
}

type Invited = Omit<PendingConferenceInvite, 'autoJoin'>;

export interface AnsweredElsewhere {
  pending: PendingConferenceInvite;
  /**
   * The meeting's state when another device answered. The screen goes on showing it for a moment.
   */
  conference: ConferenceState;
}

export interface PendingInvitePorts {
  hints: Pick<IncomingCallHints, 'pressFor' | 'takeMatchingAction'>;
  groupNameOf(groupId: string): string | undefined;
  sameCallRef: typeof sameCallRef;
  answers: Pick<typeof MeetingAnswers, 'answeredOnOtherDevice' | 'forgetMeetingAnswerBefore'>;
  conference: Pick<typeof ConferenceStore, 'conferenceState' | 'endConference'>;
  sessions: Pick<typeof ConferenceSessions, 'closeConferenceSession'>;
  admissions: Pick<typeof Admissions, 'consumeConferenceAdmission'>;
  loadIngress(): Promise<{
    callEventIngress: Pick<typeof callEventIngress, 'noteMeetingEnded' | 'noteVerifiedGroupInvite'>;
  }>;
  serverTimeNow(): number;
}

export type PendingInviteState = ReturnType<typeof createPendingInviteState>;

/**
 * Holds the current invite to a meeting, and the user's answer.
 *
 *   noted → ringing ─ answered → joined
 *                 └──────────┴─ dropped: too late, ended, answered elsewhere, ignored, replaced
 *
 * After each `await`, code that works with an invite has to check that `pendingInvite()` still
 * returns the same record, or one with the same `invite`.
 */
export function createPendingInviteState(ports: PendingInvitePorts) {
  const { hints, sameCallRef, answers, conference, sessions, admissions, serverTimeNow } = ports;
  const pending = createSnapshot<PendingConferenceInvite | null>(null);
  const answeredAt = new WeakMap<PendingConferenceInvite, number>();
  let elsewhere: AnsweredElsewhere | null = null;
  let account: Did | null = null;
  /**
   * The meeting that the pending invite is for. The invite's deadlines are checked by the clock of
   * the meeting's media server.
   */
  let observed: GroupMeetingSession | null = null;
  let stopObserving = (): void => {};

  const notify = (): void => pending.set(pending.get());
  const meetingNow = (otherwise = serverTimeNow()): number =>
    observed?.channel.serverNow() ?? otherwise;
  const short = (meetingId: string): string => meetingId.slice(0, 8);

  const callOf = ({ invite, originGroupId, inviterDid }: Invited): ArrivedCall => ({
    meetingId: invite.meetingId,
    media: invite.mediaType,
    callerDid: inviterDid,
    groupName: ports.groupNameOf(originGroupId),
  });
  /** The button that the user pressed in the invite's notification. `takePress` also forgets it. */
  const peekPress = (invited: Invited) => hints.pressFor(callOf(invited), sameCallRef);
  const takePress = (invited: Invited) => hints.takeMatchingAction(callOf(invited), sameCallRef);

  /** Removes the notification that a push has shown for the meeting. */
  function withdrawPlaceholder(meetingId: string): void {
    const owner = account;
    if (!owner) return;
    ports
      .loadIngress()
      .then(({ callEventIngress }) => callEventIngress.noteMeetingEnded(owner, meetingId))
      .catch(logFailure('[conference-invite] native placeholder cleanup failed'));
  }

  function drop(): void {
    const dropped = pending.get();
    stopObserving();
    stopObserving = () => {};
    observed = null;
    pending.set(null);

    const { meetingId, seededFromInvite } = conference.conferenceState();
    if (dropped?.invite.inviteWindow) {
      const invited = dropped.invite.meetingId;
      const isJoined = meetingId === invited && !seededFromInvite;
      if (!isJoined) {
        void sessions.closeConferenceSession(meetingOf(dropped.invite));
        withdrawPlaceholder(invited);
      }
    }
    if (meetingId && seededFromInvite) {
      const text = 'invite cleared while CV33 was seeded but not joined -> end meeting=';
      console.log(`[conference-invite] ${text}${short(meetingId)}`);
      conference.endConference(undefined, 'pending-invite-cleared');
    }
  }

  function clearPendingInvite(): void {
    if (pending.get()) drop();
  }

  /**
   * Stores the current time as the time at which the user accepted the invite. Only the first time
   * counts, and none after the invite's deadline.
   */
  function answerPendingConference(): void {
    const record = pending.get();
    const window = record?.invite.inviteWindow;
    if (!window || answeredAt.has(record)) return;
    const now = meetingNow();
    if (now > Number(window.deadlineMs)) return;
    answeredAt.set(record, now);
    notify();
  }

  /**
   * Whether the user has declined the invite in its notification, or it is too old. Without an
   * `inviteWindow`, also whether another device has answered it.
   */
  function isSettled(invited: Invited, now: number): boolean {
    const { invite } = invited;
    const { meetingId, inviteWindow, ts } = invite;
    const press = peekPress(invited);
    if (inviteWindow && press?.kind === 'reject' && press.at >= Number(inviteWindow.startedAtMs)) {
      withdrawPlaceholder(meetingId);
      admissions
        .consumeConferenceAdmission(invite)
        .catch(logFailure('[conference-invite] declined admission persistence failed'));
      return true;
    }
    if (now - ts > INVITE_FRESH_MS) {
      console.log(`[conference-invite] 邀请已过期,丢弃 meeting=${short(meetingId)}`);
      return true;
    }
    if (inviteWindow) return false;
    answers.forgetMeetingAnswerBefore(meetingId, ts);
    if (!answers.answeredOnOtherDevice(meetingId, ts, now)) return false;
    takePress(invited);
    console.log(`[conference-invite] late invite already answered elsewhere meeting=${meetingId}`);
    return true;
  }

  return {
    pendingInvite: pending.get,
    subscribePendingInvite: pending.subscribe,
    clearPendingInvite,
    answerPendingConference,

    account: (): Did | null => account,
    /** Switches to another identity. The pending invite of the old one is removed. */
    bindAccount(did: Did | null): void {
      elsewhere = null;
      // Removes the invite before `account` changes, because the removal also notes for the
      // identity in `account` that the meeting is over.
      clearPendingInvite();
      account = did;
    },

    meetingNow,
    peekPress,
    takePress,
    withdrawPlaceholder,

    /** When the user answered, by the media server's clock. Undefined before that. */
    answeredAt: (record: PendingConferenceInvite): number | undefined => answeredAt.get(record),

    observe(session: GroupMeetingSession): void {
      observed = session;
    },
    /** Registers a function that is called when the pending invite is removed. */
    whenDropped(stop: () => void): void {
      stopObserving = stop;
    },

    /**
     * Makes an invite the pending one, unless it is too old or declined, or its meeting is already
     * open.
     */
    noteInvite(record: Invited, now = serverTimeNow()): void {
      const { invite, originGroupId } = record;
      const { meetingId, inviteWindow } = invite;
      if (isSettled(record, now)) return;
      elsewhere = null;

      const current = conference.conferenceState();
      if (current.meetingId === meetingId) {
        takePress(record);
        console.log(`[conference-invite] 已在本场会议中,忽略邀请 meeting=${short(meetingId)}`);
        return;
      }
      if (current.meetingId && current.seededFromInvite) {
        const text =
          'new invite while CV33 seeded (not joined) for another meeting -> end it first';
        const meetings = `seeded=${short(current.meetingId)} new=${short(meetingId)}`;
        console.log(`[conference-invite] ${text} ${meetings}`);
        conference.endConference(undefined, 'pending-invite-replaced');
      }
      const group = originGroupId || '(empty: DR direct-send path carries no group id)';
      console.log(`[conference-invite] 记下待处理邀请 meeting=${short(meetingId)} group=${group}`);

      const press = takePress(record);
      const autoJoin =
        press?.kind === 'accept' &&
        press.at >= Number(inviteWindow?.startedAtMs ?? 0) &&
        now - press.at <= INVITE_FRESH_MS;
      if (autoJoin) {
        const text = '命中横幅接听意图 → 自动加入,跳过 CV33';
        console.log(`[conference-invite] ${text} meeting=${short(meetingId)}`);
      }
      pending.set({ ...record, autoJoin });
      if (autoJoin) answerPendingConference();
    },

    /**
     * Makes an invite pending for the meeting that this device was in before the page was reloaded.
     * The screen then joins without asking the user.
     */
    noteReturn: (record: Invited): void => pending.set({ ...record, autoJoin: true }),

    /**
     * Lets the meeting's screen join by itself, because the user has already accepted the invite
     * outside the app.
     */
    markPendingInviteAutoJoin(): void {
      const record = pending.get();
      if (!record || record.autoJoin || answeredAt.has(record)) return;
      const text = '横幅接听:邀请已在桌上 → 标记自动加入';
      console.log(`[conference-invite] ${text} meeting=${short(record.invite.meetingId)}`);
      pending.set({ ...record, autoJoin: true });
      answerPendingConference();
    },

    /**
     * Removes the invite because a message in the group says that the meeting has ended. Invites
     * with an `inviteWindow` stay, which today are all of them: the media server tells when their
     * meeting has ended.
     */
    clearInviteForEndedMeeting(groupId: string): void {
      const record = pending.get();
      if (!record || record.invite.inviteWindow) return;
      if (record.originGroupId && record.originGroupId !== groupId) return;
      const meeting = short(record.invite.meetingId);
      console.log(`[conference-invite] 本群会议已结束,清掉待处理邀请 meeting=${meeting}`);
      drop();
    },

    /** The pending invite, if the meeting's screen may still be opened for it. */
    freshPendingInvite(now = serverTimeNow()): PendingConferenceInvite | null {
      const record = pending.get();
      if (!record) return null;
      const { inviteWindow, ts } = record.invite;
      const isFresh = inviteWindow
        ? answeredAt.has(record) || now <= Number(inviteWindow.deadlineMs)
        : now - ts <= INVITE_FRESH_MS;
      return isFresh ? record : null;
    },

    conferenceInviteRinging(record: PendingConferenceInvite, now: number): boolean {
      const { inviteWindow, ts } = record.invite;
      if (answeredAt.has(record)) return false;
      return inviteWindow
        ? meetingNow(now) <= Number(inviteWindow.deadlineMs)
        : now - ts <= INVITE_FRESH_MS;
    },

    conferenceAnsweredElsewhere: (): AnsweredElsewhere | null => elsewhere,
    /**
     * Subscribers aren't told here, because the caller removes the invite next, which tells them.
     */
    noteAnsweredElsewhere(record: PendingConferenceInvite): void {
      elsewhere = { pending: record, conference: conference.conferenceState() };
    },
    clearConferenceAnsweredElsewhere(meetingId: string): void {
      if (elsewhere?.pending.invite.meetingId !== meetingId) return;
      elsewhere = null;
      notify();
    },
  };
}
