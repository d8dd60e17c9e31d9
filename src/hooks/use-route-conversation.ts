import { useNavigation } from 'expo-router';
import { useEffect } from 'react';
import { useRouteParams } from '@/hooks/use-route-params';
import type { Conversation } from '@/services/chat/chat-records';
import { useConversation } from '@/state/chats';

/** The conversation that the screen's address names. */
export function useRouteConversation(parameter: 'id' | 'convId' = 'id'): Conversation | undefined {
  const { [parameter]: id = '' } = useRouteParams<'id' | 'convId'>();
  const navigation = useNavigation<{ setParams(params: Record<string, string>): void }>();
  const conversation = useConversation(id);
  const lastingId = conversation?.id ?? id;

  // An id from before the chats were read wouldn't outlive a reload of the page.
  useEffect(() => {
    if (lastingId === id) return;
    // The browser's history brings the old id back. Changed before the router has taken note of
    // that step, the address would count as a step of the app's own, and the browser take a second.
    const timer = setTimeout(() => navigation.setParams({ [parameter]: lastingId }));
    return () => clearTimeout(timer);
  }, [navigation, parameter, id, lastingId]);

  return conversation;
}
