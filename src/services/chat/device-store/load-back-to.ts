import type { MessageState } from '@/core/message-state';
import type { Conversation, MessageRowId } from '@/services/chat/chat-records';
import { conversationById, messageById } from '@/services/chat/messages/in-memory';

type ConversationId = Conversation['id'];

/** Loads older messages until the given one is in memory. Returns whether it was found. */
export const createLoadBackTo =
  (
    state: MessageState,
    loadOlderMessages: (id: ConversationId, until: MessageRowId) => Promise<void>,
  ) =>
  async (conversationId: ConversationId, id: MessageRowId): Promise<boolean> => {
    const find = () => conversationById(state, conversationId);
    const isLoaded = () => messageById(find(), id) !== undefined;
    let reached: MessageRowId | undefined;
    // Several pages may have to be loaded, but the screens need to show only the result.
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
