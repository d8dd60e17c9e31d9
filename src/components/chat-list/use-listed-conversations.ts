import { useIsFocused } from 'expo-router';
import { useSyncExternalStore } from 'react';
import { getShownConversations, subscribeConversations } from '@/state/chats';

/** Whoever swipes back sees the list before it is on top again. */
const COVERED_MS = 2000;

/** While another page lies above the list, it isn't sorted at each text. */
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
