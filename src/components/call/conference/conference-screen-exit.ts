import { logFailure } from '@/lib/errors';
import { disconnectEndedConference } from '@/services/conference/conference-media';
import { conferenceState, setConferenceMinimized } from '@/services/conference/conference-store';

const PORTS = { conferenceState, setConferenceMinimized, disconnectEndedConference };

/** A meeting goes on without its screen. Of one that is over or wasn't joined nothing may stay. */
export function onConferenceScreenUnmount(screenMeetingId: string, ports = PORTS): void {
  const { minimized, meetingId, seededFromInvite } = ports.conferenceState();
  const isAnother = meetingId !== '' && meetingId !== screenMeetingId;
  if (minimized || isAnother) return;

  // Whoever leaves the screen while they are still joining is in the meeting a moment later.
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
