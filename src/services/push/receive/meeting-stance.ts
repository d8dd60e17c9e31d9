import { serverTimeNow } from '@/core/server-clock';
import { conferenceState } from '@/services/conference/conference-store';
import {
  conferenceInviteRinging,
  pendingInvite,
} from '@/services/conference/invites/pending-conference-invites';
import type { PendingConferenceInvite } from '@/services/conference/invites/pending-invite-state';

interface MeetingStancePorts {
  conferenceState(): Pick<ReturnType<typeof conferenceState>, 'meetingId' | 'seededFromInvite'>;
  conferenceInviteRinging: typeof conferenceInviteRinging;
  pendingInvite: typeof pendingInvite;
  serverTimeNow(): number;
}

/** Tells which invite to a group meeting the user may answer. */
export function createMeetingStance(ports: MeetingStancePorts) {
  /**
   * The invite that a notification's buttons act on, even if it no longer rings. Null while the user
   * is in another meeting.
   */
  function meetingInviteForAction(): PendingConferenceInvite | null {
    const invite = ports.pendingInvite();
    const { meetingId, seededFromInvite } = ports.conferenceState();
    const isIn = meetingId !== '' && !seededFromInvite && invite?.invite.meetingId !== meetingId;
    return isIn ? null : invite;
  }

  return {
    meetingInviteForAction,

    meetingRingingNow(): boolean {
      const invite = meetingInviteForAction();
      return invite !== null && ports.conferenceInviteRinging(invite, ports.serverTimeNow());
    },
  };
}

export const { meetingRingingNow, meetingInviteForAction } = createMeetingStance({
  conferenceState,
  conferenceInviteRinging,
  pendingInvite,
  serverTimeNow,
});
