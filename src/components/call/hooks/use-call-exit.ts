import { router } from 'expo-router';
import { useEffect, useEffectEvent, useRef } from 'react';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import {
  callActions,
  noteCallScreenExit,
  useCallOutcome,
  useCallState,
} from '@/services/call/device-store/call-store';
import { callScreenNavStep } from '@/services/call/view/call-overlay-rules';
import { useSystemCallUiState } from './use-system-call-ui-state';

/** How long the screen shows why a call wasn't answered or failed. */
const OUTCOME_MS = 2000;

/** Closes the screen when its call is over, or switches to the call that replaces it. */
export function useCallExit(routeMeetingId: string): void {
  const { phase, meetingId, localHangup, endedByApp, mmsRecipients } = useCallState();
  /** Whether the screen closes at once, because the user has ended the call themselves. */
  const mayGo = localHangup === true && !endedByApp;
  const { ownsIncoming: systemOwnsIncoming } = useSystemCallUiState();
  const outcome = useCallOutcome();
  const { whenInFront } = useFrontScreen();
  /**
   * The call whose screen was closed last. It is noted because going back twice would close the
   * page below, too.
   */
  const leftMeetingId = useRef<string | null>(null);
  const hasOutcome = outcome !== null;

  const leave = useEffectEvent(() => {
    leftMeetingId.current = routeMeetingId;
    noteCallScreenExit(meetingId || routeMeetingId, phase);
    whenInFront(goBack);
  });
  useEffect(() => {
    const call = { phase, stateMeetingId: meetingId, hasOutcome, systemOwnsIncoming };
    const step = callScreenNavStep({
      ...{ ...call, routeMeetingId },
      leftRoute: leftMeetingId.current,
      localHangup: mayGo,
    });
    if (step === 'stay') return;
    const ids = `route=${routeMeetingId.slice(0, 8)} state=${meetingId.slice(0, 8)}`;
    console.log(`[call-nav] 通话屏 ${step} ${ids} phase=${phase}`);
    if (step === 'back') leave();
    else router.setParams({ meetingId });
  }, [routeMeetingId, phase, meetingId, mayGo, hasOutcome, systemOwnsIncoming]);

  const isGroup = mmsRecipients.size > 2;
  useEffect(() => {
    if (isGroup) whenInFront(() => router.replace('/call/group'));
  }, [isGroup, whenInFront]);

  const isOver = phase === 'ended' || phase === 'idle';
  useEffect(() => {
    if (!outcome || !isOver) return;
    const timer = setTimeout(callActions.dismissOutcome, OUTCOME_MS);
    return () => clearTimeout(timer);
  }, [outcome, isOver]);
}
