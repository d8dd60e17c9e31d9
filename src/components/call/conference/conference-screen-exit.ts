import { logFailure } from '@/lib/errors';
import type { CallPhase, CallState } from '@/services/call/manager/call-manager-types';
import { disconnectEndedConference } from '@/services/conference/conference-media';
import { conferenceState, setConferenceMinimized } from '@/services/conference/conference-store';

const LIVE: readonly CallPhase[] = ['connecting', 'connected', 'rekeying'];

/**
 * A second call, 1:1, that rang during the meeting. Whoever accepts it leaves the meeting first, so
 * it is remembered from the end of the meeting on.
 */
export function nextHeldSecond(
  held: string | undefined,
  { secondCallId, meetingIdNow }: { secondCallId?: string; meetingIdNow: string },
): string | undefined {
  return secondCallId ?? (meetingIdNow ? undefined : held);
}

interface Exit {
  /** Empty once the meeting is over. */
  meetingId: string;
  /** The screen has shown a meeting. */
  seenMeeting: boolean;
  /** The screen is on its way out. */
  closed: boolean;
  heldSecond: string | undefined;
  call: Pick<CallState, 'phase' | 'meetingId'>;
}

/** After the end of its meeting, the screen gives way to the call that was accepted, or goes. */
export function conferenceExitStep({
  meetingId,
  seenMeeting,
  closed,
  heldSecond,
  call,
}: Exit): 'stay' | 'replace' | 'wait' | 'back' {
  if (meetingId || !seenMeeting || closed) return 'stay';
  if (heldSecond && heldSecond === call.meetingId && LIVE.includes(call.phase)) return 'replace';
  return heldSecond && call.phase === 'idle' ? 'wait' : 'back';
}

const PORTS = { conferenceState, setConferenceMinimized, disconnectEndedConference };

/** A meeting goes on without its screen. Of one that is over or wasn't joined nothing may stay. */
export function onConferenceScreenUnmount(screenMeetingId: string, ports = PORTS): void {
  const { minimized, meetingId, seededFromInvite } = ports.conferenceState();
  const isAnother = meetingId !== '' && meetingId !== screenMeetingId;
  if (minimized || isAnother) return;

  if (meetingId && !seededFromInvite) {
    const text = '[conference] screen gone while the meeting is live -> minimized meeting=';
    console.log(text + screenMeetingId.slice(0, 8));
    ports.setConferenceMinimized(true);
  } else {
    ports
      .disconnectEndedConference(screenMeetingId)
      .catch(logFailure('[conference] media release on screen unmount failed:'));
  }
}
