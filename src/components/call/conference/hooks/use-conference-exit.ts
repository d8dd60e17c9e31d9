import { router, useIsFocused } from 'expo-router';
import { useEffect, useEffectEvent, useRef } from 'react';
import {
  conferenceExitStep,
  nextHeldSecond,
  onConferenceScreenUnmount,
} from '@/components/call/conference/conference-screen-exit';
import { useBackPress } from '@/hooks/use-back-press';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import { useCallState, useSecondCall } from '@/services/call/store/call-store';
import { conferenceState, setConferenceMinimized } from '@/services/conference/conference-store';
import { clearConferenceAnsweredElsewhere } from '@/services/conference/invites/pending-conference-invites';
import type { ShownConference } from './use-shown-conference';

/** How long a call may take that goes on in place of the meeting. */
const CALL_WAIT_MS = 5000;

interface Options {
  shown: ShownConference;
  isInvited: boolean;
  joined: boolean;
  /** For an invitation: "previous", if the screen below is one to go back to. */
  returnTo: string | undefined;
}

/** Leaves the screen when its meeting is over. A meeting that runs goes on in its small window. */
export function useConferenceExit({ shown, isInvited, joined, returnTo }: Options) {
  const { conference, isElsewhere } = shown;
  const { meetingId } = conference;
  const { phase, meetingId: callId } = useCallState();
  const secondCallId = useSecondCall()?.meetingId;
  const { whenInFront } = useFrontScreen();
  const isInFront = useIsFocused();
  const lastMeetingId = useRef('');
  const isClosed = useRef(false);
  const heldSecond = useRef<string>(undefined);

  useEffect(() => {
    setConferenceMinimized(false);
    // After a reload of the page there is nothing to show.
    if (!isInvited && !conferenceState().meetingId) goBack();
    return () => onConferenceScreenUnmount(lastMeetingId.current);
  }, [isInvited]);

  useEffect(() => {
    const meetingIdNow = conferenceState().meetingId;
    heldSecond.current = nextHeldSecond(heldSecond.current, { secondCallId, meetingIdNow });
  }, [secondCallId]);

  const leave = useEffectEvent((lead: () => void) => {
    if (isClosed.current) return;
    isClosed.current = true;
    whenInFront(lead);
  });
  useEffect(() => {
    if (isElsewhere) return;
    if (meetingId) lastMeetingId.current = meetingId;
    const step = conferenceExitStep({
      meetingId,
      seenMeeting: lastMeetingId.current !== '',
      closed: isClosed.current,
      heldSecond: heldSecond.current,
      call: { phase, meetingId: callId },
    });
    if (step === 'back') leave(goBack);
    if (step === 'replace') {
      leave(() => router.replace({ pathname: '/call/[meetingId]', params: { meetingId: callId } }));
    }
    if (step !== 'wait') return;
    const timer = setTimeout(() => leave(goBack), CALL_WAIT_MS);
    return () => clearTimeout(timer);
  }, [isElsewhere, meetingId, phase, callId]);

  /** Before joining there is nothing to keep. */
  function minimize(): void {
    if (joined) setConferenceMinimized(true);
    goBack();
  }
  useBackPress(isInFront && (isElsewhere || joined), () => {
    if (!isElsewhere) minimize();
  });

  return {
    isInFront,
    minimize,

    /** Once the user has seen that another device has joined. */
    leaveElsewhere(invitedTo: string): void {
      if (isClosed.current || !isInFront) return;
      isClosed.current = true;
      if (returnTo === 'previous') goBack();
      else router.replace('/');
      clearConferenceAnsweredElsewhere(invitedTo);
    },
  };
}
