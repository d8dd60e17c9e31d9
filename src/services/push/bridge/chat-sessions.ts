import { bodyOf, type Did } from '@/lib/did';
import type { Conversation } from '@/services/chat/chat-records';
import { countsAsUnread } from '@/services/chat/unread';
import type * as Chats from '@/state/chats';

export type ChatSource = Pick<typeof Chats, 'getConversations' | 'conversationSessionId'>;

export type ChatSessions = ReturnType<typeof createChatSessions>;

/** Finds conversations by what notifications know of them: the peer, or the session id. */
export function createChatSessions({ getConversations, conversationSessionId }: ChatSource) {
  const entries = (): [sessionId: string, Conversation][] =>
    getConversations().flatMap((conversation) => {
      const sessionId = conversationSessionId(conversation.id);
      return sessionId ? [[sessionId, conversation]] : [];
    });

  return {
    idOf: conversationSessionId,

    withPeer: (peer: Did): string | null =>
      entries().find(([, { did }]) => did !== '' && bodyOf(did) === bodyOf(peer))?.[0] ?? null,

    isGroup(sessionId: string): boolean {
      const kind = entries().find(([id]) => id === sessionId)?.[1].kind;
      return kind === 'group' || kind === 'privacy';
    },

    /** As its notifications call it: a private group isn't named outside the app. */
    groupName: (sessionId: string): string | undefined =>
      entries().find(([id, { kind }]) => id === sessionId && kind === 'group')?.[1].name,

    unreadIn: (sessionId: string): number =>
      entries().find(([id]) => id === sessionId)?.[1].unread ?? 0,

    /** Of all chats, also muted ones. */
    totalUnread: (): number => getConversations().reduce((sum, { unread }) => sum + unread, 0),

    /** Undefined for messages that aren't in memory. Lines such as a group's new name never are unread. */
    isUnread(messageId: string): boolean | undefined {
      for (const { messages, lastReadTs = 0 } of getConversations()) {
        const message = messages.find(({ id }) => id === messageId);
        if (message) return countsAsUnread(message) && message.ts > lastReadTs;
      }
      return undefined;
    },
  };
}
