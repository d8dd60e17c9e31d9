import { useIsFocused } from 'expo-router';
import { useSyncExternalStore } from 'react';
import { getShownConversations, subscribeConversations } from '@/state/chats';

/**
 * How often the chat list is updated while another page covers it. It can't wait until that page
 * has closed, because swiping back on a phone already shows the list.
 */
const COVERED_MS = 2000;

/**
 * The conversations to list. While another page covers the list, it is updated rarely, because
 * sorting it for each message would be wasted.
 */
export const useListedConversations = () =>
  useSyncExternalStore(
    useIsFocused() ? subscribeConversations : subscribeRarely,
    getShownConversations,
  );

function subscribeRarely(redraw: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = subscribeConversations(() => {
    timer ??= setTimeout(() => {
      timer = undefined;
      redraw();
    }, COVERED_MS);
  });
  return () => {
    clearTimeout(timer);
    end();
  };
}
