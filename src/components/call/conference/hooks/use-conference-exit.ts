import { router, useIsFocused } from 'expo-router';
import { useEffect, useEffectEvent, useRef } from 'react';
import { onConferenceScreenUnmount } from '@/components/call/conference/conference-screen-exit';
import { useBackPress } from '@/hooks/use-back-press';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import { conferenceState, setConferenceMinimized } from '@/services/conference/conference-store';
import {
  clearConferenceAnsweredElsewhere,
  pendingInvite,
} from '@/services/conference/invites/pending-conference-invites';
import type { ShownConference } from './use-shown-conference';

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
  const { whenInFront } = useFrontScreen();
  const isInFront = useIsFocused();
  const lastMeetingId = useRef('');
  const isClosed = useRef(false);

  const isEmpty = useEffectEvent(
    () => !conferenceState().meetingId && !(isInvited && pendingInvite()) && !isElsewhere,
  );
  useEffect(() => {
    setConferenceMinimized(false);
    // So it is after a reload of the page.
    if (isEmpty()) goBack();
    return () => onConferenceScreenUnmount(lastMeetingId.current);
  }, []);

  const leave = useEffectEvent(() => {
    isClosed.current = true;
    whenInFront(goBack);
  });
  useEffect(() => {
    if (isElsewhere) return;
    if (meetingId) lastMeetingId.current = meetingId;
    else if (lastMeetingId.current && !isClosed.current) leave();
  }, [isElsewhere, meetingId]);

  /** Before joining there is nothing to keep. */
  function minimize(): void {
    if (joined) setConferenceMinimized(true);
    goBack();
  }
  useBackPress(isElsewhere || joined, () => {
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
