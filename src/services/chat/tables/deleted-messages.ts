import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import type { ChatMessage } from '@/services/chat/chat-records';
import { type Authored, authorOf, withTextHash } from '@/services/chat/messages/message-ids';
import { dbWrite } from '@/state/db/account-db';
import type { AccountDb } from '@/state/db/create-account-db';
import { againIfDiskFull } from './disk-full';

/**
 * How long deleted messages are remembered. This is longer than group stores keep messages, which
 * is two weeks.
 */
const KEPT_MS = 30 * 24 * 3_600_000;

/**
 * Remembers which group messages the user has deleted. Those that arrived live are fetched from the
 * server once more, and would reappear.
 */
export function createDeletedMessages(persistable: () => AccountDb | null) {
  const byDb = new WeakMap<AccountDb, Set<string>>();

  function write(db: AccountDb, names: readonly string[]): void {
    const sql = `INSERT OR REPLACE INTO deleted_message (name, deleted_at)
                 SELECT value, ? FROM json_each(?)`;
    dbWrite(() => db.runAsync(sql, [serverTimeNow(), JSON.stringify(names)])).catch((error) => {
      logFailure('[chat] 写库失败:')(error);
      againIfDiskFull(error, () => persistable() === db && write(db, names));
    });
  }

  return {
    /**
     * Reads which messages were deleted. Group messages must not be fetched before this is done, or
     * deleted ones reappear. For the same reason this fails if the table can't be read.
     */
    loadDeleted: (db: AccountDb): Promise<void> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<{ name: string }>('SELECT name FROM deleted_message');
        byDb.set(db, new Set(rows.map(({ name }) => name)));
        const since = serverTimeNow() - KEPT_MS;
        await db
          .runAsync('DELETE FROM deleted_message WHERE deleted_at < ?', [since])
          .catch(logFailure('[chat] old records of deleted messages stay:'));
      }),

    /**
     * Remembers deleted messages with all their earlier versions, because the store may return any
     * version when a group's messages are fetched again.
     */
    noteDeleted(messages: readonly ChatMessage[]): void {
      const db = persistable();
      const names = messages.flatMap((message) =>
        [message, ...(message.edits ?? [])].map(({ text }) => nameOf({ ...message, text })),
      );
      if (!db || names.length === 0) return;
      byDb.set(db, new Set([...(byDb.get(db) ?? []), ...names]));
      write(db, names);
    },

    wasDeleted(message: Named): boolean {
      const db = persistable();
      const names = db && byDb.get(db);
      return !!names?.size && names.has(nameOf(message));
    },
  };
}

type Named = Authored & Pick<ChatMessage, 'order' | 'text'>;

/**
 * Names a deleted message by its author, number and text. Its row id isn't used, because an own
 * message gets its final one late. The number alone isn't enough, because another member could use
 * the same one.
 */
const nameOf = ({ order, text, ...message }: Named): string =>
  withTextHash(`${authorOf(message)}/${order?.dev}:${order?.seq}`, text);
