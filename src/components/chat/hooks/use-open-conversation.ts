import { useFocusEffect } from 'expo-router';
import { useCallback, useEffect, useEffectEvent, useRef } from 'react';
import { logFailure } from '@/lib/errors';
import { attention } from '@/platform/attention';
import { startChatCallPrewarm } from '@/services/call/chat-call-prewarm';
import type { Conversation } from '@/services/chat/chat-records';
import { targetOf } from '@/services/chat/messages/message-mutations';
import { reconcileVisibleReactions } from '@/services/chat/reconcile-reactions';
import { pushBridge } from '@/services/push/push-bridge';
import { setActiveConversation } from '@/state/chats';

/** What the app does for the conversation that somebody looks at. */
export function useOpenConversation(conversation: Conversation, awaitTyping: () => void): void {
  const { id, did } = conversation;
  useFocusEffect(
    useCallback(() => {
      clearNotifications(id);
      let timer: ReturnType<typeof setTimeout> | undefined;
      // Whoever has to unlock first sees nothing yet: by then this has left the screen.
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
  const beginToType = useEffectEvent(awaitTyping);
  useFocusEffect(
    useCallback(() => {
      // Also when the screen is seen again: another conversation may have lain above it.
      close.current = showConversation(id);
      beginToType();
    }, [id]),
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

/** Gives what the screen calls when it closes. Another conversation may have been shown since. */
function showConversation(id: string): () => void {
  const shown = {};
  lastShown = shown;
  setActiveConversation(id);
  return () => {
    if (lastShown === shown) setActiveConversation(null);
  };
}
