import { useNavigation } from 'expo-router';
import { useEffect } from 'react';
import { useRouteParams } from '@/hooks/use-route-params';
import type { Conversation } from '@/services/chat/chat-records';
import { useConversation } from '@/state/chats';

/** The conversation in the screen's address. */
export function useRouteConversation(parameter: 'id' | 'convId' = 'id'): Conversation | undefined {
  const id = useRouteParams<'id' | 'convId'>()[parameter] ?? '';
  const navigation = useNavigation<{ setParams(params: Record<string, string>): void }>();
  const conversation = useConversation(id);
  const lastingId = conversation?.id ?? id;

  // Before the chats are loaded, a conversation can have a temporary id, which would be unknown
  // after a reload. So the address gets the final id.
  useEffect(() => {
    if (lastingId === id) return;
    // The browser's back button can bring the conversation's temporary id back into the address.
    // The timer lets the router finish going back before the id is replaced. Otherwise the router
    // would take that for a further navigation, which takes the browser a whole second.
    const timer = setTimeout(() => navigation.setParams({ [parameter]: lastingId }));
    return () => clearTimeout(timer);
  }, [navigation, parameter, id, lastingId]);

  return conversation;
}
