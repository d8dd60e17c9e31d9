import { useSyncExternalStore } from 'react';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import type { Conversation } from '@/services/chat/chat-records';
import { sharedPseudonyms, withDistinctAuthors } from '@/services/groups/privacy/shared-pseudonyms';

/**
 * The group's conversation in the screen's address. Where two members of a private group have the
 * same pseudonym, their messages show more of its letters.
 */
export function useConversationWithAuthors(): Conversation | undefined {
  const conversation = useRouteConversation();
  const shared = useSyncExternalStore(sharedPseudonyms.subscribe, sharedPseudonyms.get);
  if (conversation?.kind !== 'privacy' || !conversation.groupId) return conversation;
  const { groupId, messages } = conversation;
  const shown = withDistinctAuthors(groupId, messages, shared.get(groupId));
  return shown === messages ? conversation : { ...conversation, messages: shown };
}
