import { useIsFocused } from 'expo-router';
import { useEffect, useEffectEvent, useRef } from 'react';
import { useT } from '@/i18n/i18n';
import { cutText } from '@/lib/cut-text';
import { appState } from '@/platform/app-state';
import { announce } from '@/platform/screen-reader';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { isUserMessagePreview } from '@/services/chat/view/message-preview';
import { lastMessageText } from '@/services/chat-list/row-rules';

/** If several messages arrive within this time, only the newest is read out. */
const TOGETHER_MS = 500;
/** The longest text that is read out, in UTF-16 units. */
const MOST = 500;

interface Options {
  authorOf: (message: ChatMessage) => string;
  /** Nothing is read out during a recording, because the voice note would contain it. */
  isRecording: boolean;
}

/** Lets screen readers read out new messages of others while the conversation is open. */
export function useSpokenMessages(
  { id, begunAs, messages }: Conversation,
  { authorOf, isRecording }: Options,
): void {
  const t = useT();
  const isInFront = useIsFocused();
  /**
   * The messages before the last change, and the id of their chat. A chat that was opened before
   * the stored messages were loaded has a temporary id until then. The loaded messages aren't new,
   * so they aren't read out.
   */
  const known = useRef<{ chat: string; messages: readonly ChatMessage[] }>(undefined);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const chat = `${id} ${begunAs}`;

  const say = useEffectEvent((message: ChatMessage) => {
    if (appState.current !== 'active') return;
    const text = cutText(lastMessageText(message, t), MOST);
    announce(`${authorOf(message)}: ${isUserMessagePreview(message) ? text : t(text)}`);
  });

  useEffect(() => {
    if (isRecording) return clearTimeout(timer.current);
    const before = known.current;
    known.current = { chat, messages };
    const newest = messages.findLast(isFromOthers);
    if (!isInFront || !newest || before?.chat !== chat) return;
    if (before.messages.some((each) => each.id === newest.id && isFromOthers(each))) return;
    // A message above the oldest one known before isn't new: the user has only loaded an older
    // page.
    const oldest = messages.findIndex((each) => each.id === before.messages[0]?.id);
    if (messages.indexOf(newest) < oldest) return;
    clearTimeout(timer.current);
    timer.current = setTimeout(() => say(newest), TOGETHER_MS);
  }, [chat, messages, isInFront, isRecording]);
  useEffect(() => () => clearTimeout(timer.current), []);
}

const isFromOthers = ({ fromMe, system, undecryptable }: ChatMessage): boolean =>
  !(fromMe || system || undecryptable);
