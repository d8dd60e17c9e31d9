import type { MessageState } from '@/core/message-state';
import type { Conversation, MessageRowId } from '@/services/chat/chat-records';
import { conversationById, messageById } from '@/services/chat/messages/in-memory';

type ConversationId = Conversation['id'];

/**
 * Memory holds only the newest messages. Loads the older ones until this one is there, and gives
 * whether it is.
 */
export const createLoadBackTo =
  (
    state: MessageState,
    loadOlderMessages: (id: ConversationId, until: MessageRowId) => Promise<void>,
  ) =>
  async (conversationId: ConversationId, id: MessageRowId): Promise<boolean> => {
    const find = () => conversationById(state, conversationId);
    const isLoaded = () => messageById(find(), id) !== undefined;
    let reached: MessageRowId | undefined;
    // Somebody may be loading a shorter page, and screens would draw both.
    state.beginMergeBatch();
    try {
      while (!isLoaded()) {
        const [oldest] = find()?.messages ?? [];
        if (!oldest || oldest.id === reached) return false;
        reached = oldest.id;
        await loadOlderMessages(conversationId, id);
      }
      return true;
    } finally {
      state.endMergeBatch();
    }
  };
