import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { callActions } from '@/services/call/device-store/call-store';
import type * as ConferenceControl from '@/services/conference/conference-control';
import type * as ConferenceStore from '@/services/conference/conference-store';
import type { joinGroupMeeting } from '@/services/conference/sessions/conference-join';
import type * as ConferenceSessions from '@/services/conference/sessions/conference-sessions';
import { mediaKeyReinjector } from '@/services/conference/sessions/media-key-reinjector';
import { MeetingChannelError } from '@/services/meeting/meeting-error';
import { ResultCode } from '@/services/wire/gen/signal-v1-meeting';
import type * as Admissions from './conference-admissions';
import { meetingOf } from './group-invites';
import type { PendingConferenceInvite, PendingInviteState } from './pending-invite-state';

export interface InviteJoinPorts {
  admissions: Pick<typeof Admissions, 'consumeConferenceAdmission'>;
  conference: Pick<typeof ConferenceStore, 'markConferenceJoined' | 'setConferenceSfu'>;
  control: Pick<typeof ConferenceControl, 'bindConference'>;
  sessions: Pick<typeof ConferenceSessions, 'closeConferenceSession' | 'openConferenceSession'>;
  loadCall(): Promise<{ callActions: Pick<typeof callActions, 'makeWayForMeeting'> }>;
  loadJoin(): Promise<{ joinGroupMeeting: typeof joinGroupMeeting }>;
}

/** Joins the meeting of the pending invite after the user has accepted it. */
export function createPendingInviteJoin(state: PendingInviteState, ports: InviteJoinPorts) {
  const { admissions, conference, control, sessions } = ports;
  const joins = createSharedRuns<boolean>();

  /**
   * Joins the meeting. Calls `noteAdmitted` as soon as the server counts this device as a member.
   */
  async function join(record: PendingConferenceInvite, noteAdmitted: () => void): Promise<boolean> {
    const { invite, originGroupId } = record;
    const { inviteWindow, sfuApiUrl, sfuPeerId: peerId, sfuWsUrl } = invite;
    const isCurrent = () => state.pendingInvite() === record;
    const answeredAtMs = state.answeredAt(record);
    if (!sfuApiUrl || !inviteWindow || answeredAtMs === undefined) {
      throw new Error('group invite is unavailable or expired');
    }

    const { callActions } = await ports.loadCall();
    await callActions.makeWayForMeeting();
    const meeting = await sessions.openConferenceSession(meetingOf(invite));
    const { joinGroupMeeting } = await ports.loadJoin();
    if (!isCurrent()) return false;
    const { runtime } = await joinGroupMeeting({
      ...{ invite, originGroupId, answeredAtMs, isCurrent },
      session: meeting.session,
    });
    noteAdmitted();
    if (!isCurrent()) return false;
    meeting.keys = mediaKeyReinjector(runtime.distributor);
    await admissions.consumeConferenceAdmission(invite);
    if (!isCurrent()) {
      await sessions.closeConferenceSession(meetingOf(invite));
      return false;
    }

    control.bindConference(runtime);
    conference.setConferenceSfu({ wsUrl: sfuWsUrl, peerId });
    conference.markConferenceJoined();
    state.clearPendingInvite();
    return true;
  }

  /** Whether joining can't succeed any more, so that another attempt is useless. */
  const isTooLate = (error: unknown, { invite }: PendingConferenceInvite): boolean =>
    invite.inviteWindow !== undefined &&
    ((error instanceof MeetingChannelError &&
      error.code === ResultCode.RESULT_CODE_INVITE_EXPIRED) ||
      state.meetingNow() > Number(invite.inviteWindow.acceptUntilMs));

  async function answer(record: PendingConferenceInvite): Promise<boolean> {
    state.answerPendingConference();
    let isAdmitted = false;
    try {
      return await join(record, () => {
        isAdmitted = true;
      });
    } catch (error) {
      logFailure('[conference-invite] 加入会议失败:')(error);
      const isOwn = state.pendingInvite() === record;
      if (!isAdmitted && isOwn && isTooLate(error, record)) state.clearPendingInvite();
      return false;
    }
  }

  return {
    /**
     * Joins the meeting that the user was invited to. Returns false if that fails. The invite then
     * stays for another attempt, unless it has expired. Calls during a running attempt share its
     * result. `accepted` is the id of the meeting that the user has accepted: another invite may
     * have replaced it at the moment of the tap.
     */
    async joinPendingInvite(accepted: string): Promise<boolean> {
      const record = state.pendingInvite();
      if (record?.invite.meetingId !== accepted) {
        console.warn('[conference-invite] 无待处理邀请,忽略加入');
        return false;
      }
      const { meetingId, sfuApiUrl, ts } = record.invite;
      return joins.run([state.account(), meetingId, sfuApiUrl, ts].join(' '), () => answer(record));
    },
  };
}
