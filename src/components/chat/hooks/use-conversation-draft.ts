import { useIsFocused } from 'expo-router';
import { useEffect, useEffectEvent, useState } from 'react';
import { serverTimeNow } from '@/core/server-time';
import { appState } from '@/platform/app-state';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { makeDraft, restoreDraft } from '@/services/chat/conversation-draft';
import { latestOf } from '@/services/chat/messages/message-ids';
import { conversationSessionId } from '@/state/chats';
import { setDraft, useConvPref } from '@/state/conv-prefs';

const PAUSE_MS = 300;

interface Draft {
  text: string;
  replyTo?: ChatMessage;
}

/**
 * What is being written, kept until it is sent. The composer shows the stored draft until the user
 * touches it: the preferences that hold it may load after the conversation. It does so again below
 * another page, which may show the same conversation: what is written there counts.
 */
export function useConversationDraft({ id, messages }: Pick<Conversation, 'id' | 'messages'>) {
  const isInFront = useIsFocused();
  const key = conversationSessionId(id);
  const stored = restoreDraft(useConvPref(key ?? '').draft);
  const [written, setWritten] = useState<Draft>();
  /** Chosen before another page came above. Without a text it isn't stored. */
  const [chosenReply, setChosenReply] = useState<ChatMessage>();
  const answered = stored.replyToMessageId;
  const draft = written ?? {
    text: stored.text,
    replyTo: answered
      ? // It may have been sent since.
        messages.find(({ id, begunAs }) => id === answered || begunAs === answered)
      : chosenReply,
  };
  const { text } = draft;
  // Others know a message by the id that it gets when it is sent.
  const replyTo = draft.replyTo && latestOf(messages, draft.replyTo);

  const save = useEffectEvent(() => {
    // The identity may have changed: its preferences must not get what another one has written.
    if (!key || key !== conversationSessionId(id) || !written) return;
    setDraft(key, makeDraft(text, { replyToMessageId: replyTo?.id, now: serverTimeNow() }));
  });

  const handOver = useEffectEvent(() => {
    if (!key) return;
    save();
    setChosenReply(text.trim() ? undefined : replyTo);
    setWritten(undefined);
  });

  useEffect(() => {
    // A phone may correct the last word only when its keyboard goes.
    if (!isInFront) return handOver();
    // The chat list follows each draft that is stored, so this waits for a pause in typing.
    const timer = setTimeout(save, PAUSE_MS);
    return () => clearTimeout(timer);
  }, [isInFront, key, written, replyTo?.id]);

  useEffect(() => {
    const stop = appState.subscribe(save);
    return () => {
      stop();
      save();
    };
  }, []);

  const change = (fields: Partial<Draft>) =>
    setWritten((before) => ({ ...(before ?? draft), ...fields }));

  return {
    text,
    replyTo,
    setText: (next: string) => change({ text: next }),
    /** At the end, wherever the caret stands. */
    append: (more: string) =>
      setWritten((before = draft) => ({ ...before, text: before.text + more })),
    setReplyTo: (message?: ChatMessage) => change({ replyTo: message }),
  };
}
