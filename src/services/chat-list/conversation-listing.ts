import {
  type ConversationPref,
  comparePrefForList,
  defaultPref,
  isVisible,
} from '@/services/account/conv-prefs/conv-pref-model';
import type { Conversation } from '@/services/chat/chat-records';
import { lastActiveAtOf } from '@/services/chat/conversation-draft';
import { MADE_HERE, newestMessage } from '@/services/chat/message-order';

type Listed = Pick<Conversation, 'kind' | 'messages' | 'hasMore'>;

interface ListingFacts {
  /** Whether the user has neither hidden nor deleted the conversation. */
  visible: boolean;
  draftText?: string;
  localDeviceId?: string;
}

/**
 * Whether the chat list shows a conversation. A group isn't listed while it has no draft and
 * contains only notices that this device hasn't written itself, such as that somebody has joined.
 */
export function isListedInConversationList(
  { kind, messages, hasMore }: Listed,
  { visible, draftText, localDeviceId }: ListingFacts,
): boolean {
  if (!visible) return false;
  if (draftText?.trim()) return true;
  const isGroup = kind === 'group' || kind === 'privacy';
  if (!isGroup || hasMore) return messages.length > 0;

  const own = [MADE_HERE, localDeviceId?.toLowerCase()];
  return messages.some(
    ({ system, order }) => !system || (order && own.includes(order.dev.toLowerCase())),
  );
}

/** Returns the rows of the chat list in the order in which they are shown. */
export function listConversations(
  conversations: readonly Conversation[],
  prefs: ReadonlyMap<string, ConversationPref>,
  sessionIdOf: (conversationId: string) => string | null,
  localDeviceId?: string,
): Conversation[] {
  return conversations
    .flatMap((conv) => {
      const sessionId = sessionIdOf(conv.id) ?? '';
      const pref = prefs.get(sessionId) ?? defaultPref(sessionId);
      const facts = { visible: isVisible(pref), draftText: pref.draft?.text, localDeviceId };
      if (!isListedInConversationList(conv, facts)) return [];
      return {
        conv,
        pref,
        lastActiveAt: lastActiveAtOf(pref.draft, newestMessage(conv.messages)?.ts ?? 0),
      };
    })
    .sort(comparePrefForList)
    .map(({ conv }) => conv);
}
