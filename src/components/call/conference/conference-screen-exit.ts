import { logFailure } from '@/lib/errors';
import { disconnectEndedConference } from '@/services/conference/conference-media';
import { conferenceState, setConferenceMinimized } from '@/services/conference/conference-store';

const PORTS = { conferenceState, setConferenceMinimized, disconnectEndedConference };

/**
 * A joined meeting continues in a small window after its screen has closed. If the meeting is over
 * or wasn't joined, its connection is closed.
 */
export function onConferenceScreenUnmount(screenMeetingId: string, ports = PORTS): void {
  const { minimized, meetingId, seededFromInvite } = ports.conferenceState();
  const isAnother = meetingId !== '' && meetingId !== screenMeetingId;
  if (minimized || isAnother) return;

  // The meeting continues in the small window, even if the user is still joining: they will be in
  // it a moment later.
  if (meetingId) {
    console.log(`[conference] screen gone -> minimized meeting=${screenMeetingId.slice(0, 8)}`);
    ports.setConferenceMinimized(true);
  }
  if (!meetingId || seededFromInvite) {
    ports
      .disconnectEndedConference(screenMeetingId)
      .catch(logFailure('[conference] media release on screen unmount failed:'));
  }
}
