import { serverTimeNow } from '@/core/server-clock';
import { conferenceState, isHostingConference } from '@/services/conference/conference-store';
import {
  conferenceInviteRinging,
  pendingInvite,
} from '@/services/conference/invites/pending-conference-invites';
import type { PendingConferenceInvite } from '@/services/conference/invites/pending-invite-state';

/** Whether this device is in a group meeting or invited to one. */
export type MeetingStance =
  | { kind: 'in'; meetingId: string; hosting: boolean }
  /** `fresh` says that the invite still rings. */
  | { kind: 'invited'; invite: PendingConferenceInvite; fresh: boolean }
  | { kind: 'none' };

interface MeetingStancePorts {
  conferenceState(): Pick<ReturnType<typeof conferenceState>, 'meetingId' | 'seededFromInvite'>;
  isHostingConference: typeof isHostingConference;
  conferenceInviteRinging: typeof conferenceInviteRinging;
  pendingInvite: typeof pendingInvite;
  serverTimeNow(): number;
}

export function createMeetingStance(ports: MeetingStancePorts) {
  /**
   * Tells whether the user is in a meeting or invited to one. As long as the invite to a meeting is
   * pending, they count as invited to it.
   */
  function meetingStance(now = ports.serverTimeNow()): MeetingStance {
    const invite = ports.pendingInvite();
    const { meetingId, seededFromInvite } = ports.conferenceState();
    const isIn = meetingId !== '' && !seededFromInvite && invite?.invite.meetingId !== meetingId;
    if (isIn) return { kind: 'in', meetingId, hosting: ports.isHostingConference() };
    if (!invite) return { kind: 'none' };
    return { kind: 'invited', invite, fresh: ports.conferenceInviteRinging(invite, now) };
  }

  return {
    meetingStance,

    meetingRingingNow(now?: number): boolean {
      const stance = meetingStance(now);
      return stance.kind === 'invited' && stance.fresh;
    },

    /** The invite that a notification's buttons act on, even if it no longer rings. */
    meetingInviteForAction(): PendingConferenceInvite | null {
      const stance = meetingStance();
      return stance.kind === 'invited' ? stance.invite : null;
    },
  };
}

export const { meetingStance, meetingRingingNow, meetingInviteForAction } = createMeetingStance({
  conferenceState,
  isHostingConference,
  conferenceInviteRinging,
  pendingInvite,
  serverTimeNow,
});
