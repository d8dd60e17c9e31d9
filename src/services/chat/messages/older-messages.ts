import type { Did } from '@/lib/did';
import { createQueue } from '@/lib/queue';
import { cursorOf, ownMessagesBefore } from '@/services/chat/chat-dao';
import type { ChatMessage, MessageRowId, MessageStatus } from '@/services/chat/chat-records';
import { type MessageRow, messageOfRow } from '@/services/chat/tables/message-row';
import { dbWrite, getAccountDb } from '@/state/db/account-db';

// Reads messages that aren't in memory, which holds only the newest ones.

/**
 * Finds the message that others know by this id. On this device its id may be longer: see
 * `answersTo`.
 */
export async function findStored(
  owner: Did | null,
  conversationId: string,
  id: MessageRowId,
): Promise<ChatMessage | null> {
  const db = owner && getAccountDb(owner);
  if (!db) return null;
  // If two messages have the same id, this device adds "~" and hex digits to one of them, so the
  // query also finds ids up to "~g". The plus before `conv_id` keeps SQLite from using that
  // column's index, with which it would read the whole conversation.
  const sql = `SELECT * FROM message
               WHERE (id = ? OR (id > ? AND id < ?)) AND +conv_id = ? ORDER BY id`;
  const names = [id, `${id}~`, `${id}~g`];
  const row = await dbWrite(() => db.getFirstAsync<MessageRow>(sql, [...names, conversationId]));
  return row && messageOfRow(row);
}

/** Returns a page of the own messages before this one that have the given status. */
export async function ownBefore(
  owner: Did,
  conversationId: string,
  message: ChatMessage,
  status: MessageStatus,
): Promise<ChatMessage[]> {
  const db = getAccountDb(owner);
  return db ? ownMessagesBefore(db, conversationId, cursorOf(message), status) : [];
}

/**
 * Runs changes of stored messages one after another. Two that read and write the same message at
 * once would undo each other.
 */
export const changeStoredInTurn = createQueue();
