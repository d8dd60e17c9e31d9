import { serverTimeNow } from '@/core/server-time';
import { conferenceState, isHostingConference } from '@/services/conference/conference-store';
import {
  conferenceInviteRinging,
  pendingInvite,
} from '@/services/conference/invites/pending-conference-invites';
import type { PendingConferenceInvite } from '@/services/conference/invites/pending-invite-state';

/** What group meetings mean to this phone right now. */
export type MeetingStance =
  | { kind: 'in'; meetingId: string; hosting: boolean }
  /** `fresh`: it still rings. */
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
  /** Who is invited anew to the meeting they are in counts as invited. */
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

    /** What the buttons of a notification act on, also when it no longer rings. */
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
