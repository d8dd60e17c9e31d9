import { router, useFocusEffect } from 'expo-router';
import { useCallback, useRef } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import { usePersonName } from '@/hooks/use-person';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { logFailure } from '@/lib/errors';
import { startChatCallPrewarm } from '@/services/call/chat-call-prewarm';
import { readViewSources } from '@/services/call/signals/local-call-view-sources';
import { canStartOutgoing } from '@/services/call/view/call-view-rules';
import { deriveLocalCallView } from '@/services/call/view/local-call-view';
import { conferenceActions } from '@/services/conference/conference-actions';
import { useAuth } from '@/state/chats';

/**
 * Returns a function that starts a meeting in the group and opens it. `groupId` is empty if the
 * user can't start one there.
 */
export function useGroupMeeting(groupId: string, showToast: ShowToast) {
  const { did } = useAuth();
  const name = usePersonName(did);
  const isStarting = useRef(false);
  useFocusEffect(
    useCallback(() => {
      if (groupId) return startChatCallPrewarm();
    }, [groupId]),
  );

  async function host(mediaType: 'audio' | 'video'): Promise<void> {
    const meetingId = await conferenceActions.host({ groupId, mediaType, self: { did, name } });
    // The meeting is opened even if the user has gone to another page, because the other members
    // are already being told of it.
    router.push({ pathname: '/call/conference', params: { meetingId } });
  }

  return async (mediaType: 'audio' | 'video'): Promise<void> => {
    if (isStarting.current) return;
    if (!canStartOutgoing(deriveLocalCallView(readViewSources(), serverTimeNow()))) {
      showToast('当前正在通话中', FAILURE);
      return;
    }
    isStarting.current = true;
    await host(mediaType).catch((error) => {
      logFailure('[group-info] 发起群会议失败:')(error);
      showToast('发起会议失败', FAILURE);
    });
    isStarting.current = false;
  };
}
