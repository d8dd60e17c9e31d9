import { useIsFocused } from 'expo-router';
import { useEffect, useEffectEvent, useRef } from 'react';
import { useT } from '@/i18n/i18n';
import { cutText } from '@/lib/cut-text';
import { appState } from '@/platform/app-state';
import { announce } from '@/platform/screen-reader';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { isUserMessagePreview } from '@/services/chat/view/message-preview';
import { lastMessageText } from '@/services/chat-list/row-rules';

/** Of those that come together, only the newest is said. */
const TOGETHER_MS = 500;
/** In UTF-16 units. */
const MOST = 500;

interface Options {
  authorOf: (message: ChatMessage) => string;
  /** It would be heard in the voice note, and so waits until that is over. */
  isRecording: boolean;
}

/** Screen readers say what others write while their chat is open. */
export function useSpokenMessages(
  { id, begunAs, messages }: Conversation,
  { authorOf, isRecording }: Options,
): void {
  const t = useT();
  const isInFront = useIsFocused();
  /** Of the same chat, as it gets another name together with all that was stored. */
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
    // Of older pages that are loaded, where all since then is one's own.
    const oldest = messages.findIndex((each) => each.id === before.messages[0]?.id);
    if (messages.indexOf(newest) < oldest) return;
    clearTimeout(timer.current);
    timer.current = setTimeout(() => say(newest), TOGETHER_MS);
  }, [chat, messages, isInFront, isRecording]);
  useEffect(() => () => clearTimeout(timer.current), []);
}

const isFromOthers = ({ fromMe, system, undecryptable }: ChatMessage): boolean =>
  !(fromMe || system || undecryptable);
