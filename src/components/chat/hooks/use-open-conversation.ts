import { useFocusEffect } from 'expo-router';
import { useCallback, useEffect, useEffectEvent } from 'react';
import { startChatCallPrewarm } from '@/services/call/chat-call-prewarm';
import type { Conversation } from '@/services/chat/chat-records';
import { reconcileVisibleReactions } from '@/services/chat/reconcile-reactions';
import { onEnterConversation } from '@/services/push/push-runtime';
import { setActiveConversation } from '@/state/chats';

/** What the app does for the conversation that somebody looks at. */
export function useOpenConversation(
  { id, did, messages }: Conversation,
  awaitTyping: () => void,
): void {
  useEffect(() => {
    void onEnterConversation(id);
  }, [id]);

  useFocusEffect(
    useCallback(() => {
      if (did) return startChatCallPrewarm();
    }, [did]),
  );

  const beginToType = useEffectEvent(awaitTyping);
  useFocusEffect(
    useCallback(() => {
      // Also when the screen is seen again: another conversation may have lain above it.
      setActiveConversation(id);
      beginToType();
    }, [id]),
  );
  useEffect(() => () => setActiveConversation(null), []);

  const fetchReactions = useEffectEvent((cancel: { cancelled: boolean }) => {
    const ids = messages.map((message) => message.id);
    if (did) void reconcileVisibleReactions({ peerDid: did }, ids, cancel);
  });
  useEffect(() => {
    const cancel = { cancelled: false };
    fetchReactions(cancel);
    return () => {
      cancel.cancelled = true;
    };
  }, []);
}
