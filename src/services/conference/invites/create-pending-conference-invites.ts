import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { NOBODY } from '@/lib/received-values';
import { pause } from '@/lib/wait';
import type * as ConferenceControl from '@/services/conference/conference-control';
import type { installConferenceLifecycle } from '@/services/conference/conference-lifecycle';
import type * as ConferenceRuntimes from '@/services/conference/conference-runtime';
import type * as ConferenceStore from '@/services/conference/conference-store';
import type * as ConferenceSessions from '@/services/conference/sessions/conference-sessions';
import type { UnfinishedMeeting } from '@/services/conference/unfinished-meeting';
import type * as Admissions from './conference-admissions';
import { createMeetingReturn, type MeetingReturnPorts } from './meeting-return';
import { createPendingInviteIntake, type InviteIntakePorts } from './pending-invite-intake';
import { createPendingInviteJoin, type InviteJoinPorts } from './pending-invite-join';
import { createPendingInviteState, type PendingInvitePorts } from './pending-invite-state';

/**
 * When the user switches to another identity, the old one gets this long to leave its meeting, and
 * again as long to close its connections to media servers.
 */
const LEAVE_MS = 2000;

interface AccountPorts {
  conference: Pick<typeof ConferenceStore, 'conferenceState' | 'endConference'>;
  control: Pick<typeof ConferenceControl, 'sendConferenceLeave'>;
  admissions: Pick<typeof Admissions, 'restoreConferenceAdmissions'>;
  sessions: Pick<typeof ConferenceSessions, 'closeAllConferenceSessions'>;
  loadRuntime(): Promise<
    Pick<typeof ConferenceRuntimes, 'installMeetingListener' | 'uninstallMeetingListener'>
  >;
  loadLifecycle(): Promise<{
    installConferenceLifecycle: typeof installConferenceLifecycle;
    unfinishedMeeting: Pick<UnfinishedMeeting, 'resumeMeeting'>;
  }>;
  setMeetingEndedNotifier(notifier: ((groupId: string) => void) | null): void;
}

export type ConferenceInvitesPorts = PendingInvitePorts &
  InviteIntakePorts &
  InviteJoinPorts &
  MeetingReturnPorts &
  AccountPorts;

/** Receives invites to group meetings, and holds the one that waits for the user's answer. */
export function createConferenceInvites(ports: ConferenceInvitesPorts) {
  const { admissions, conference, control, sessions, setMeetingEndedNotifier } = ports;
  const state = createPendingInviteState(ports);
  const intake = createPendingInviteIntake(state, ports);
  const { joinPendingInvite } = createPendingInviteJoin(state, ports);
  const returnTo = createMeetingReturn(state, intake, ports);
  let bindings = 0;

  /**
   * Leaves the former identity's meeting. The user is told no reason, because they see the change
   * of identity anyway.
   */
  async function leaveMeeting(): Promise<void> {
    const { meetingId, seededFromInvite } = conference.conferenceState();
    if (!meetingId) return;
    const left = seededFromInvite ? undefined : control.sendConferenceLeave();
    conference.endConference(undefined, 'identity-changed');
    await Promise.race([left, pause(LEAVE_MS)]);
  }

  /**
   * Starts receiving invites to meetings for an identity, or stops if `account` is null. If this
   * fails, no invites are received, and the caller may try again.
   */
  async function bindConferenceAccount(account: Did | null): Promise<void> {
    // On the first start of the app there is no identity, so the code for meetings needn't be
    // loaded.
    if (account === null && state.account() === null) return;
    bindings += 1;
    const own = bindings;
    const isLatest = (): boolean => bindings === own;

    const isNew = account !== state.account() || (account !== null && !intake.isReceiving());
    if (isNew) {
      intake.stopReceiving();
      state.bindAccount(account);
      await leaveMeeting();
      // Waits at most `LEAVE_MS`. A server that doesn't answer would hold up the closing of its
      // connection for half a minute.
      await Promise.race([sessions.closeAllConferenceSessions(), pause(LEAVE_MS)]);
      if (!isLatest()) return;
      await admissions.restoreConferenceAdmissions(account ?? NOBODY);
    }
    const { installMeetingListener, uninstallMeetingListener } = await ports.loadRuntime();
    const { installConferenceLifecycle, unfinishedMeeting } = await ports.loadLifecycle();
    if (!isLatest()) return;

    if (account) {
      installConferenceLifecycle();
      if (isNew) intake.startReceiving(account);
      installMeetingListener(intake.receiveInvite);
      setMeetingEndedNotifier(state.clearInviteForEndedMeeting);
      if (isNew) {
        unfinishedMeeting
          .resumeMeeting(account, returnTo)
          .catch(logFailure('[conference] unfinished meeting not resumed:'));
      }
    } else {
      uninstallMeetingListener();
      setMeetingEndedNotifier(null);
      state.bindAccount(null);
    }
  }

  return { ...state, joinPendingInvite, bindConferenceAccount };
}
