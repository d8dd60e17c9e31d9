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
  /**
   * Where to go if the user answers the invitation on another device: "previous" is the page below
   * this one, "chats" the list of chats. Undefined if no invitation has opened this screen.
   */
  returnTo: string | undefined;
}

/**
 * Closes the screen when its meeting is over. If the user closes it earlier, the meeting continues
 * in a small window.
 */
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
    // Right after a reload of the page there is no meeting yet. If the app can return to one, it
    // opens this screen again.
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

  /**
   * Closes the screen. A meeting that the user has joined continues in a small window; an
   * invitation just stays unanswered.
   */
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

    /** Closes the screen after the user has seen that another of their devices has joined. */
    leaveElsewhere(invitedTo: string): void {
      if (isClosed.current || !isInFront) return;
      isClosed.current = true;
      if (returnTo === 'previous') goBack();
      else router.replace('/');
      clearConferenceAnsweredElsewhere(invitedTo);
    },
  };
}
