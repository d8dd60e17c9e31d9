import { logFailure } from '@/lib/errors';
import type * as ConferenceStore from '@/services/conference/conference-store';
import { INVITE_FRESH_MS } from '@/services/conference/meeting-limits';
import type * as ConferenceSessions from '@/services/conference/sessions/conference-sessions';
import { InviteWindow } from '@/services/wire/gen/signal-v1-meeting';
import { meetingOf } from './group-invites';
import type { PendingInviteIntake } from './pending-invite-intake';
import type { PendingConferenceInvite, PendingInviteState } from './pending-invite-state';

export interface MeetingReturnPorts {
  conference: Pick<typeof ConferenceStore, 'conferenceState'>;
  sessions: Pick<typeof ConferenceSessions, 'openConferenceSession'>;
  /** Whether the page was only reloaded. The user then didn't mean to leave the meeting. */
  wasReloaded: boolean;
}

/** The meeting that this device was in, as it was saved. */
export type LeftMeeting = Omit<PendingConferenceInvite, 'autoJoin'>;

/**
 * Decides about the meeting that this device was in when the app ended, because the server still
 * counts the device as a member for some seconds. If only the page was reloaded, the device joins
 * again without asking the user. Otherwise it leaves, so that the others don't wait for it.
 */
export const createMeetingReturn =
  (
    state: PendingInviteState,
    { release, watch }: Pick<PendingInviteIntake, 'release' | 'watch'>,
    { conference, sessions, wasReloaded }: MeetingReturnPorts,
  ) =>
  /**
   * Resolves to whether the user returns to the meeting. After a reload they don't if the server
   * has already removed this device, or if another meeting or invite came first. Fails if the
   * meeting is over or can't be reached. The host, the keys and the proven members stay those of
   * `left`, whatever the server says now.
   */
  async (left: LeftMeeting): Promise<boolean> => {
    const { invite } = left;
    const account = state.account();
    const open = await sessions.openConferenceSession(meetingOf(invite));
    const { session } = open;
    const isFree = !state.pendingInvite() && !conference.conferenceState().meetingId;
    const isMember = state.account() === account && session.ownMember() !== undefined;
    if (!wasReloaded || !isFree || !isMember) {
      if (isMember) await session.leave().catch(logFailure('[conference] not left:'));
      // Closes the connection to the meeting, unless a new invite to the same meeting needs it.
      await release(invite, open);
      return false;
    }
    const inviteWindow = windowFrom(session.channel.serverNow());
    state.observe(session);
    state.noteReturn({ ...left, invite: { ...invite, inviteWindow } });
    const pending = state.pendingInvite();
    if (pending) watch(pending, open);
    return true;
  };

/**
 * The times of an invitation that is valid from now on. This device was a member and needs no
 * invitation, but the code for joining expects one.
 */
const windowFrom = (now: number): InviteWindow =>
  InviteWindow.fromPartial({
    startedAtMs: BigInt(Math.trunc(now)),
    deadlineMs: BigInt(Math.trunc(now) + INVITE_FRESH_MS),
    acceptUntilMs: BigInt(Math.trunc(now) + INVITE_FRESH_MS),
  });
