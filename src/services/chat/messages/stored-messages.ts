import type { Did } from '@/lib/did';
import { createQueue } from '@/lib/queue';
import { cursorOf, loadOlderMessages } from '@/services/chat/chat-dao';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import { type MessageRow, messageOfRow } from '@/services/chat/tables/message-row';
import { dbWrite, getAccountDb } from '@/state/db/account-db';

/** Reads what memory doesn't hold: that is just the newest messages. */
export interface StoredMessages {
  find(owner: Did, conversationId: string, id: MessageRowId): Promise<ChatMessage | null>;
  /** The page before this message. */
  before(
    owner: Did,
    conversationId: string,
    message: ChatMessage,
  ): Promise<Pick<Conversation, 'messages' | 'hasMore'>>;
}

export const storedMessages: StoredMessages = {
  async find(owner, conversationId, id) {
    const db = getAccountDb(owner);
    if (!db) return null;
    const sql = 'SELECT * FROM message WHERE id = ? AND conv_id = ?';
    const row = await dbWrite(() => db.getFirstAsync<MessageRow>(sql, [id, conversationId]));
    return row && messageOfRow(row);
  },

  async before(owner, conversationId, message) {
    const db = getAccountDb(owner);
    if (!db) return { messages: [], hasMore: false };
    return loadOlderMessages(db, conversationId, cursorOf(message));
  },
};

/** For whoever reads a stored message to write it again: two at once would undo each other. */
export const changeStoredInTurn = createQueue();
