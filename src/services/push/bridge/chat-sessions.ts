import { bodyOf, type Did } from '@/lib/did';
import type { Conversation } from '@/services/chat/chat-records';
import { newestMessage } from '@/services/chat/message-order';
import { answersTo } from '@/services/chat/messages/message-ids';
import { countsAsUnread } from '@/services/chat/unread';
import type * as Chats from '@/state/chats';

export type ChatSource = Pick<
  typeof Chats,
  'getConversations' | 'conversationSessionId' | 'totalUnread'
>;

export type ChatSessions = ReturnType<typeof createChatSessions>;

/**
 * Finds conversations by the data in a notification: the peer, or the session id, which is the
 * conversation's address on the servers.
 */
export function createChatSessions(chats: ChatSource) {
  const { getConversations, conversationSessionId } = chats;

  const entries = (): [sessionId: string, Conversation][] =>
    getConversations().flatMap((conversation) => {
      const sessionId = conversationSessionId(conversation.id);
      return sessionId ? [[sessionId, conversation]] : [];
    });

  /**
   * Finds a message by the id in its notification. In private groups that id differs from the
   * message's own. Without the session, it may be a message of another chat, because senders choose
   * the ids of their messages.
   */
  function find(messageId: string, sessionId?: string | null) {
    const conversations = sessionId
      ? entries().flatMap(([id, conversation]) => (id === sessionId ? conversation : []))
      : getConversations();
    for (const { kind, messages, lastReadTs = 0 } of conversations) {
      const message = messages.find((each) =>
        kind === 'privacy'
          ? `${each.order?.dev}:${each.order?.seq}` === messageId
          : answersTo(each, messageId),
      );
      if (message) return { message, lastReadTs };
    }
    return undefined;
  }

  return {
    idOf: conversationSessionId,

    withPeer: (peer: Did): string | null =>
      entries().find(([, { did }]) => did !== '' && bodyOf(did) === bodyOf(peer))?.[0] ?? null,

    /**
     * The name shown in notifications. Private groups have none there, because their names must not
     * appear outside the app.
     */
    groupName: (sessionId: string): string | undefined =>
      entries().find(([id, { kind }]) => id === sessionId && kind === 'group')?.[1].name,

    hasGroupNamed: (name: string): boolean =>
      getConversations().some((conversation) => {
        return conversation.kind === 'group' && conversation.name === name;
      }),

    unreadIn: (sessionId: string): number =>
      entries().find(([id]) => id === sessionId)?.[1].unread ?? 0,

    /** Whether the conversation exists and has no unread messages. */
    isRead: (sessionId: string): boolean =>
      entries().some(([id, { unread }]) => id === sessionId && unread === 0),

    /** The time up to which the user has read the conversation. */
    readUntil: (sessionId: string): number =>
      entries().find(([id]) => id === sessionId)?.[1].lastReadTs ?? 0,

    totalUnread: (): number => chats.totalUnread(),

    newestIn: (sessionId: string): number | undefined =>
      newestMessage(entries().find(([id]) => id === sessionId)?.[1].messages ?? [])?.ts,

    timeOf: (messageId: string, sessionId?: string | null): number | undefined =>
      find(messageId, sessionId)?.message.ts,

    /**
     * Undefined if the message isn't in memory. Notices that the app itself adds to a chat, such as
     * that the group has a new name, never count as unread.
     */
    isUnread(messageId: string, sessionId?: string | null): boolean | undefined {
      const found = find(messageId, sessionId);
      return found && countsAsUnread(found.message) && found.message.ts > found.lastReadTs;
    },
  };
}
