import type { MessageState } from '@/core/message-state';
import type { Did } from '@/lib/did';
import type { ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import { conversationById, messageById, replaceMessage } from '@/services/chat/messages/in-memory';
import { withUnread } from '@/services/chat/unread';

export interface MediaRowPorts {
  persistMsg(conversationId: string, message: ChatMessage): void;
  persistDelMsg(id: MessageRowId): void;
  /** Asks for the messages of a peer again. Null while the relay service isn't running. */
  retryHandler(): ((peer: Did) => unknown) | null;
}

/** What people do with a message that didn't make it, and what becomes of it. */
export function createMediaRowActions(state: MessageState, ports: MediaRowPorts) {
  return {
    markSendFailed(conversationId: string, id: MessageRowId, error: string): void {
      console.warn(`[chat] 消息落失败态 conv=${conversationId} msg=${id}:`, error);
      const message = messageById(conversationById(state, conversationId), id);
      if (!message) return;
      const failed: ChatMessage = { ...message, status: 'failed', error };
      replaceMessage(state, conversationId, id, failed);
      ports.persistMsg(conversationId, failed);
    },

    deleteMessageLocal(conversationId: string, id: MessageRowId): void {
      if (!messageById(conversationById(state, conversationId), id)) return;
      state.replace(conversationId, (conversation) => {
        const messages = conversation.messages.filter((message) => message.id !== id);
        return withUnread({ ...conversation, messages });
      });
      ports.persistDelMsg(id);
      state.persistConversation(conversationId);
    },

    retryUndecryptable(conversationId: string): void {
      const conversation = conversationById(state, conversationId);
      if (conversation) ports.retryHandler()?.(conversation.did);
    },
  };
}
