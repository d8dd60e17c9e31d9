import { serverTimeNow } from '@/core/server-clock';
import type { ChatMessage } from '@/services/chat/chat-records';
import { dbWrite } from '@/state/db/account-db';
import type { AccountDb } from '@/state/db/create-account-db';
import { changingColumnsOf, type MessageRow, messageOfRow } from './message-row';

/**
 * How long a text that the group's store seems to have refused is kept, so that it can return to
 * its chat. The store itself deletes messages after two weeks, and can't show any more that it had
 * accepted one.
 */
const KEPT_MS = 14 * 24 * 3_600_000;

/**
 * Moves a group's text out of its conversation. It isn't deleted, because only the group's store
 * says that it was refused, and a store can lie. The text returns if it arrives again, or if the
 * store turns out to have it.
 */
export const setTextAside = (
  db: AccountDb,
  conversationId: string,
  { mediaUri: _deletedCopy, ...message }: ChatMessage,
): Promise<void> =>
  dbWrite(
    () =>
      db.withTransactionAsync(async () => {
        const { id, ts, senderDid, senderSignPub } = message;
        const row = { id, ...changingColumnsOf(message), search_text: undefined };
        await db.runAsync(
          `INSERT OR REPLACE INTO set_aside_text (id, conv_id, sender, ts, message)
           VALUES (?, ?, ?, ?, ?)`,
          [id, conversationId, senderDid ?? senderSignPub ?? '', ts, JSON.stringify(row)],
        );
        await db.runAsync('DELETE FROM message WHERE id = ? AND conv_id = ?', [id, conversationId]);
      }),
    conversationId,
  );

/** The texts that were taken out of the conversation and can still return to it, oldest first. */
export const listTextsSetAside = (db: AccountDb, conversationId: string): Promise<ChatMessage[]> =>
  dbWrite(async () => {
    await db.runAsync('DELETE FROM set_aside_text WHERE ts < ?', [serverTimeNow() - KEPT_MS]);
    const rows = await db.getAllAsync<{ message: string }>(
      'SELECT message FROM set_aside_text WHERE conv_id = ? ORDER BY ts',
      [conversationId],
    );
    return rows.map(({ message }) => messageOfRow(JSON.parse(message) as MessageRow));
  }, conversationId);
