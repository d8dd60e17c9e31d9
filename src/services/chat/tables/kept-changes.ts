import type { Did } from '@/lib/did';
import { storedMessageName } from '@/lib/received-values';
import type { Conversation, MessageRowId } from '@/services/chat/chat-records';
import { dbWrite, getAccountDb } from '@/state/db/account-db';
import type { AccountDb } from '@/state/db/create-account-db';

/**
 * An own edit or reaction that still has to be sent. The new text or reaction is read from the
 * message itself.
 */
export interface UnsentChange {
  conversationId: Conversation['id'];
  id: MessageRowId;
  /** The emoji of a reaction. Empty for an edit. */
  emoji: string;
  /**
   * `begunAt` is when the user made the first unsent change to this text or reaction, `changedAt`
   * when they made the newest.
   */
  begunAt: number;
  changedAt: number;
  /** Whether the user had already reacted with this emoji before the change. */
  wasOn: boolean;
}

/** An edit or reaction, as JSON, that arrived before its message. */
export interface EarlyChange {
  /**
   * The group's id, or the hex digits of the peer's DID, because the conversation may not exist
   * yet.
   */
  chat: string;
  id: MessageRowId;
  change: string;
  keptAt: number;
}

/** No message has a longer name. */
const NAME_MOST = 200;

interface UnsentRow {
  conv_id: string;
  message_id: string;
  emoji: string;
  begun_at: number;
  changed_at: number;
  was_on: number;
}

interface EarlyRow {
  chat: string;
  message_id: string;
  change: string;
  kept_at: number;
}

/**
 * Stores edits and reactions that wait to be sent or applied. Nothing is stored while the
 * identity's database is closed.
 */
export const keptChanges = {
  /**
   * Stores an own change until it is sent. If an earlier one of the same text or reaction still
   * waits, its `begunAt` and `wasOn` stay: they tell what was there before the first change.
   */
  putUnsent: (owner: Did, change: UnsentChange): Promise<void> =>
    run(
      owner,
      `INSERT INTO unsent_change (conv_id, message_id, emoji, begun_at, changed_at, was_on)
       VALUES (?, ?, ?, ?, ?, ?)
       ON CONFLICT (message_id, emoji) DO UPDATE SET changed_at = excluded.changed_at`,
      [
        ...[change.conversationId, change.id, change.emoji],
        ...[change.begunAt, change.changedAt, Number(change.wasOn)],
      ],
    ),

  removeUnsent: (owner: Did, { id, emoji }: UnsentChange): Promise<void> =>
    run(owner, 'DELETE FROM unsent_change WHERE message_id = ? AND emoji = ?', [id, emoji]),

  /** The user's unsent edits and reactions, except those to deleted messages. */
  unsent: (owner: Did): Promise<UnsentChange[]> =>
    read(owner, async (db) => {
      await db.runAsync(
        'DELETE FROM unsent_change WHERE message_id NOT IN (SELECT id FROM message)',
      );
      const rows = await db.getAllAsync<UnsentRow>('SELECT * FROM unsent_change ORDER BY rowid');
      return rows.map((row) => ({
        ...{ conversationId: row.conv_id, id: storedMessageName(row.message_id), emoji: row.emoji },
        ...{ begunAt: row.begun_at, changedAt: row.changed_at, wasOn: row.was_on !== 0 },
      }));
    }),

  /**
   * Stores an edit or reaction whose message hasn't arrived. One that comes again counts as new, so
   * it is kept longer.
   */
  putEarly: (owner: Did, { chat, id, change, keptAt }: EarlyChange): Promise<void> =>
    run(
      owner,
      'INSERT OR REPLACE INTO early_change (chat, message_id, change, kept_at) VALUES (?, ?, ?, ?)',
      [chat, id, change, keptAt],
    ),

  removeEarly: (owner: Did, { chat, id, change }: EarlyChange): Promise<void> =>
    run(owner, 'DELETE FROM early_change WHERE chat = ? AND message_id = ? AND change = ?', [
      ...[chat, id, change],
    ]),

  /** The changes that wait for their message, oldest first. */
  early: (owner: Did): Promise<EarlyChange[]> =>
    read(owner, async (db) => {
      // Older versions also kept changes of messages with endless names, which don't exist.
      await db.runAsync('DELETE FROM early_change WHERE length(message_id) > ?', [NAME_MOST]);
      const rows = await db.getAllAsync<EarlyRow>('SELECT * FROM early_change ORDER BY rowid');
      return rows.map(({ chat, message_id, change, kept_at }) => ({
        ...{ chat, id: storedMessageName(message_id), change, keptAt: kept_at },
      }));
    }),
};

async function run(owner: Did, sql: string, params: (string | number)[]): Promise<void> {
  const db = getAccountDb(owner);
  if (db) await dbWrite(() => db.runAsync(sql, params));
}

async function read<T>(owner: Did, query: (db: AccountDb) => Promise<T[]>): Promise<T[]> {
  const db = getAccountDb(owner);
  return db ? dbWrite(() => query(db)) : [];
}
