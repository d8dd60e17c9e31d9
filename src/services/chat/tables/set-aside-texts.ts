import { serverTimeNow } from '@/core/server-clock';
import type { ChatMessage } from '@/services/chat/chat-records';
import { dbWrite } from '@/state/db/account-db';
import type { AccountDb } from '@/state/db/create-account-db';
import { changingColumnsOf, type MessageRow, messageOfRow } from './message-row';

/**
 * How long this phone keeps a received text that the server with the group's messages seems to have
 * refused. Until then, the text can return to its chat. The server itself deletes messages after
 * two weeks, and can't show any more that it had accepted one.
 */
const KEPT_MS = 14 * 24 * 3_600_000;

/**
 * Takes a received text out of a group's chat, because the server with the group's messages seems
 * to have refused it. The text isn't deleted, as a server can lie: it returns if it arrives again,
 * or if the server turns out to have it.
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

/**
 * The texts that `setTextAside` has taken out of the conversation and that can still return, oldest
 * first.
 */
export const listTextsSetAside = (db: AccountDb, conversationId: string): Promise<ChatMessage[]> =>
  dbWrite(async () => {
    await db.runAsync('DELETE FROM set_aside_text WHERE ts < ?', [serverTimeNow() - KEPT_MS]);
    const rows = await db.getAllAsync<{ message: string }>(
      'SELECT message FROM set_aside_text WHERE conv_id = ? ORDER BY ts',
      [conversationId],
    );
    return rows.map(({ message }) => messageOfRow(JSON.parse(message) as MessageRow));
  }, conversationId);
