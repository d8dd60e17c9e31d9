import { useFocusEffect } from 'expo-router';
import { useCallback, useEffect, useEffectEvent, useRef } from 'react';
import { logFailure } from '@/lib/errors';
import { useLasting } from '@/lib/use-lasting';
import { attention } from '@/platform/attention';
import { startChatCallPrewarm } from '@/services/call/chat-call-prewarm';
import type { Conversation } from '@/services/chat/chat-records';
import { targetOf } from '@/services/chat/messages/message-mutations';
import { reconcileVisibleReactions } from '@/services/chat/reconcile-reactions';
import { pushBridge } from '@/services/push/push-bridge';
import { setActiveConversation } from '@/state/chats';

/**
 * While a conversation's screen is open: marks the conversation as open, removes its notifications,
 * fetches reactions, and prepares a call.
 */
export function useOpenConversation(conversation: Conversation, awaitTyping: () => void): void {
  const { id, did } = conversation;
  useFocusEffect(
    useCallback(() => {
      clearNotifications(id);
      let timer: ReturnType<typeof setTimeout> | undefined;
      // Removes the conversation's notifications when the user comes back to the app. This happens
      // a moment later, because the app lock may remove this screen first. Then the notifications
      // stay.
      const stop = attention.onReturn(() => {
        timer = setTimeout(clearNotifications, 0, id);
      });
      return () => {
        clearTimeout(timer);
        stop();
      };
    }, [id]),
  );

  useFocusEffect(
    useCallback(() => {
      if (did) return startChatCallPrewarm();
    }, [did]),
  );

  const close = useRef<() => void>(undefined);
  const lasting = useLasting({ awaitTyping });
  useFocusEffect(
    useCallback(() => {
      // Marks the conversation as open. This is repeated when the user comes back to the screen,
      // because another conversation may have been open on top of it.
      close.current = showConversation(id);
      lasting.awaitTyping();
    }, [id, lasting]),
  );
  useEffect(() => () => close.current?.(), []);

  const fetchReactions = useEffectEvent((cancel: { cancelled: boolean }) => {
    const ids = conversation.messages.map((message) => message.id);
    void reconcileVisibleReactions(targetOf(conversation), ids, cancel);
  });
  useEffect(() => {
    const cancel = { cancelled: false };
    fetchReactions(cancel);
    return () => {
      cancel.cancelled = true;
    };
  }, []);
}

const clearNotifications = (id: string): void =>
  void pushBridge.onEnterConversation(id).catch(logFailure('[push] 进入会话清理通知失败:'));

let lastShown = {};

/**
 * Marks the conversation as open. The returned function ends that, unless another conversation has
 * been opened since.
 */
function showConversation(id: string): () => void {
  const shown = {};
  lastShown = shown;
  setActiveConversation(id);
  return () => {
    if (lastShown === shown) setActiveConversation(null);
  };
}
