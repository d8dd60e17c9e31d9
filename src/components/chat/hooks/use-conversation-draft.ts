import { useIsFocused } from 'expo-router';
import { useEffect, useEffectEvent, useState } from 'react';
import { serverTimeNow } from '@/core/server-clock';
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
 * The unfinished message of a conversation, which is stored until it is sent. The composer shows
 * the stored draft until the user changes it, because the stored draft may load later than the
 * conversation. While another page covers this one, the stored draft is shown again: the other page
 * may show the same conversation, and the user may write there.
 */
export function useConversationDraft({ id, messages }: Pick<Conversation, 'id' | 'messages'>) {
  const isInFront = useIsFocused();
  const key = conversationSessionId(id);
  const stored = restoreDraft(useConvPref(key ?? '').draft);
  const [written, setWritten] = useState<Draft>();
  /**
   * The message to reply to, if the user had chosen one but written no text when another page
   * covered this one. Without a text, no draft is stored.
   */
  const [chosenReply, setChosenReply] = useState<ChatMessage>();
  const answered = stored.replyToMessageId;
  const draft = written ?? {
    text: stored.text,
    replyTo: answered
      ? // The draft may know the answered message by the id that it had before it was sent.
        messages.find(({ id, begunAs }) => id === answered || begunAs === answered)
      : chosenReply,
  };
  const { text } = draft;
  // The quoted message may have been sent since it was chosen. Other people only know the id that
  // it got when it was sent.
  const replyTo = draft.replyTo && latestOf(messages, draft.replyTo);

  const save = useEffectEvent(() => {
    // If another identity has signed in meanwhile, the draft must not be stored among its
    // preferences.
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
    // Saves at once when another page covers this one, and again if the phone corrects the last
    // word while its keyboard closes.
    if (!isInFront) return handOver();
    // The draft is saved after a pause in typing, because each saved draft updates the chat list.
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
    /** Appends at the end of the text, even if the caret is elsewhere. */
    append: (more: string) =>
      setWritten((before = draft) => ({ ...before, text: before.text + more })),
    setReplyTo: (message?: ChatMessage) => change({ replyTo: message }),
  };
}
