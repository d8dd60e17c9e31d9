import type { Did } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import { noteInvited } from './conference-store';
import type { ConferenceRuntime, InviteChannel } from './create-conference-runtime';

const LEAVE_ATTEMPTS = 2;

type Meeting = Pick<ConferenceRuntime, 'leave' | 'inviteDirect'>;

interface ConferenceControlPorts {
  noteInvited(did: Did): void;
}

/**
 * Sends invitations to the current meeting, and tells its server when this device leaves.
 * `bindConference` sets the meeting. The host's own actions are in `conference-host`.
 */
export function createConferenceControl({ noteInvited }: ConferenceControlPorts) {
  let meeting: Meeting | null = null;
  let leaving: Promise<void> | null = null;

  async function leave(from: Meeting): Promise<void> {
    for (let attempt = 1; attempt <= LEAVE_ATTEMPTS; attempt++) {
      try {
        await from.leave();
        return;
      } catch (error) {
        const count = `(第 ${attempt}/${LEAVE_ATTEMPTS} 次)`;
        console.warn(`[conference-ctrl] LEAVE 发送失败${count}:`, messageOf(error));
      }
    }
  }

  return {
    bindConference(next: Meeting | null): void {
      meeting = next;
    },

    /** Invites a person to the current meeting. Returns false if the invitation wasn't sent. */
    async inviteToConference(did: Did, channel: InviteChannel): Promise<boolean> {
      if (!meeting) {
        console.warn('[conference-ctrl] 会中邀请端口未装配,通知未发出');
        return false;
      }
      const isSent = await meeting.inviteDirect(did, channel);
      if (isSent) noteInvited(did);
      return isSent;
    },

    /** Tells the server that this device leaves the meeting. Tries twice, and never fails. */
    async sendConferenceLeave(): Promise<void> {
      if (!meeting) {
        console.warn('[conference-ctrl] 会控端口未装配,LEAVE 未发出');
        return;
      }
      const task = leave(meeting).finally(() => {
        if (leaving === task) leaving = null;
      });
      leaving = task;
      await task;
    },

    /**
     * Resolves when `sendConferenceLeave` has finished, even if the server couldn't be told. Until
     * then, the connection to the server must stay open.
     */
    conferenceLeaveSettled: (): Promise<void> => leaving ?? Promise.resolve(),
  };
}

export const { bindConference, inviteToConference, sendConferenceLeave, conferenceLeaveSettled } =
  createConferenceControl({ noteInvited });
