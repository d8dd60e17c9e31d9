import { receivedName } from '@/lib/received-name';
import { NOBODY, receivedDid } from '@/lib/received-values';
import { dbWrite } from '@/state/db/account-db';
import { encodeBody } from '@/state/db/body-codec';
import type { AccountDb } from '@/state/db/create-account-db';
import { writeSafely } from '@/state/db/safe-commit';
import { upsertRow } from '@/state/db/upsert-row';
import type {
  ChatMessage,
  Conversation,
  MessageOrder,
  MessageRowId,
  MessageStatus,
} from './chat-records';
import { MENTION } from './codecs/mentions';
import { storedReadMark } from './display-time';
import { cmpMessage, orderOf } from './message-order';
import { canonicalIdOf, freeRowId, idWithTextHash } from './messages/message-ids';
import {
  changingColumnsOf,
  MESSAGE_COLUMNS,
  type MessageRow,
  messageOfRow,
  messageRowOf,
} from './tables/message-row';
import { createMessageSearch } from './tables/message-search';
import { CALL_RESULTS_NOT_UNREAD } from './unread';

export { decodeBody, encodeBody } from '@/state/db/body-codec';

/** The number of messages in a page. */
export const PAGE = 30;

/** The position of a message. To load older messages, pass that of the oldest one in memory. */
export const cursorOf = orderOf;

/**
 * Sorts messages like `cmpMessage`. The database uses the index only if queries repeat these
 * expressions exactly.
 */
const ORDER_KEY = [
  'COALESCE(order_l, ts)',
  'COALESCE(order_c, 0)',
  "COALESCE(order_dev, '~~')",
  'COALESCE(order_seq, 0)',
];
const NEWEST_FIRST = ORDER_KEY.map((part) => `${part} DESC`).join(', ');

const NOT_UNREAD = Array.from(CALL_RESULTS_NOT_UNREAD, (result) => `'${result}'`).join(', ');

/**
 * The beginning of every stored text that mentions somebody. Such texts are stored as JSON, so the
 * closing quote is left out.
 */
const MENTION_BODY = encodeBody(MENTION).slice(0, -1);

/**
 * Selects a conversation's unread messages that are older than a given one. The conditions must
 * match `countsAsUnread`.
 */
const UNREAD_BEFORE = `FROM message
  WHERE conv_id = ? AND ts > ? AND (${ORDER_KEY.join(', ')}) < (?, ?, ?, ?)
    AND NOT from_me AND type <> 'system'
    AND CASE WHEN json_valid(payload) THEN
      COALESCE(json_extract(payload, '$.call.handled'), 0) = 0
      AND COALESCE(json_extract(payload, '$.call.result'), '') NOT IN (${NOT_UNREAD})
    ELSE TRUE END`;

/** The number of conversations whose newest pages are read in one query. */
const BATCH = 100;

/**
 * Reads the newest messages of each conversation as one JSON text, because reading so many messages
 * column by column takes several times as long.
 */
const NEWEST_PAGES = `SELECT (
    SELECT json_group_array(json_array(${MESSAGE_COLUMNS}))
    FROM (SELECT ${MESSAGE_COLUMNS} FROM message WHERE conv_id = wanted.value
          ORDER BY ${NEWEST_FIRST} LIMIT ${PAGE + 1})
  ) AS page FROM json_each(?) AS wanted ORDER BY wanted.key`;

interface ConversationRow {
  id: string;
  kind: Conversation['kind'] | null;
  peer_did: string | null;
  group_id: string | null;
  title_cache: string | null;
  unread: number | null;
  muted: number;
  last_read_ts: number | null;
}

type Page = Pick<Conversation, 'messages' | 'hasMore'>;

export type ChatDao = ReturnType<typeof createChatDao>;

interface ChatDaoPorts {
  /**
   * Runs the tasks one after another. `key` is a conversation id or a peer's DID. While a peer is
   * calling, the tasks for this peer run first.
   */
  dbWrite<T>(task: () => Promise<T>, key?: string): Promise<T>;
}

/**
 * The conversations and messages in an identity's database. Except while a peer is calling, reads
 * wait for the writes that were requested before them, and see their results.
 */
export function createChatDao(ports: ChatDaoPorts) {
  return {
    ...createConversationTable(ports),
    ...createMessageTable(ports),
    ...createCallRecords(ports),
    ...createMessageSearch(ports),
  };
}

function createConversationTable({ dbWrite }: ChatDaoPorts) {
  const conversationRows = (db: AccountDb) =>
    db.getAllAsync<ConversationRow>(
      `SELECT id, kind, peer_did, group_id, title_cache, unread, muted, last_read_ts
       FROM conversation ORDER BY last_ts DESC`,
    );

  return {
    /**
     * Loads all conversations, each with its newest page of messages. The app's start waits for
     * this call.
     */
    loadChats: (db: AccountDb): Promise<Conversation[]> =>
      dbWrite(async () => {
        await ensurePageIndex(db);
        const rows = await conversationRows(db);
        const batches = Array.from({ length: Math.ceil(rows.length / BATCH) }, (_, batch) =>
          rows.slice(batch * BATCH, (batch + 1) * BATCH),
        );
        // All batches are requested at once, so the database reads the next one while this one is
        // parsed.
        return (await Promise.all(batches.map((batch) => withPages(db, batch)))).flat();
      }),

    countUnreadBefore: (
      db: AccountDb,
      conversationId: string,
      { l, c, dev, seq }: MessageOrder,
      watermark: number,
    ): Promise<number> =>
      dbWrite(async () => {
        const row = await db.getFirstAsync<{ count: number }>(
          `SELECT COUNT(*) AS count ${UNREAD_BEFORE}`,
          [conversationId, watermark, l, c, dev, seq],
        );
        return row?.count ?? 0;
      }, conversationId),

    /**
     * The newest unread messages before the given position that mention anybody, not only the user.
     * Sorted from oldest to newest.
     */
    unreadMentionsBefore: (
      db: AccountDb,
      conversationId: string,
      { l, c, dev, seq }: MessageOrder,
      watermark: number,
    ): Promise<ChatMessage[]> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<MessageRow>(
          `SELECT ${MESSAGE_COLUMNS} ${UNREAD_BEFORE} AND substr(body, 1, ${MENTION_BODY.length}) = ?
           ORDER BY ${NEWEST_FIRST} LIMIT ${PAGE}`,
          [conversationId, watermark, l, c, dev, seq, MENTION_BODY],
        );
        return rows.map(messageOfRow).reverse();
      }, conversationId),

    /**
     * Writes a conversation, except its column `muted`, which only `setConversationMutedRow`
     * writes.
     */
    upsertConversation: (
      db: AccountDb,
      conversation: Conversation,
      updatedAt: number,
    ): Promise<void> =>
      dbWrite(async () => {
        const last = conversation.messages.at(-1);
        const row = {
          id: conversation.id,
          kind: conversation.kind ?? 'direct',
          peer_did: conversation.did || null,
          group_id: conversation.groupId ?? null,
          title_cache: conversation.name ?? null,
          last_msg_id: last?.id ?? null,
          last_preview: last ? encodeBody(last.text) : null,
          last_ts: last?.ts ?? null,
          unread: conversation.unread,
          last_read_ts: conversation.lastReadTs ?? 0,
          updated_at: updatedAt,
        };
        await upsertRow(db, 'conversation', row, { key: 'id' });
      }, conversation.id),

    setConversationMutedRow: (db: AccountDb, id: string, muted: boolean): Promise<void> =>
      dbWrite(async () => {
        await db.runAsync('UPDATE conversation SET muted = ? WHERE id = ?', [Number(muted), id]);
      }),

    /**
     * Also deletes the conversation's messages, even where foreign keys are turned off, and those
     * in `set_aside_text`, which the chat hides because the server seems to have refused them. With
     * `since`, only messages from before that time are deleted, and the conversation stays.
     */
    deleteConversation: (db: AccountDb, id: string, since?: number): Promise<void> =>
      dbWrite(async () => {
        const older = [id, since ?? Number.MAX_SAFE_INTEGER];
        await db.runAsync('DELETE FROM message WHERE conv_id = ? AND ts < ?', older);
        await db.runAsync('DELETE FROM set_aside_text WHERE conv_id = ? AND ts < ?', older);
        if (since === undefined) await db.runAsync('DELETE FROM conversation WHERE id = ?', [id]);
      }, id),
  };
}

function createMessageTable({ dbWrite }: ChatDaoPorts) {
  return {
    /**
     * Loads the page before a position. With `until`, loads everything back to that message and one
     * more page.
     */
    loadOlderMessages: (
      db: AccountDb,
      conversationId: string,
      before: MessageOrder,
      until?: MessageRowId,
    ) => dbWrite(() => readOlderPage(db, conversationId, before, until)),

    /**
     * The newest own messages before the given position that have this status. Sorted from oldest
     * to newest. As in `readOlderPage`, one condition only lets the index jump to the position.
     */
    ownMessagesBefore: (
      db: AccountDb,
      conversationId: string,
      { l, c, dev, seq }: MessageOrder,
      status: MessageStatus,
    ): Promise<ChatMessage[]> =>
      dbWrite(async () => {
        const rows = await db.getAllAsync<MessageRow>(
          `SELECT ${MESSAGE_COLUMNS} FROM message
           WHERE conv_id = ? AND from_me = 1 AND status = ?
             AND ${ORDER_KEY[0]} <= ? AND (${ORDER_KEY.join(', ')}) < (?, ?, ?, ?)
           ORDER BY ${NEWEST_FIRST} LIMIT ${PAGE}`,
          [conversationId, status, l, l, c, dev, seq],
        );
        return rows.map(messageOfRow).reverse();
      }, conversationId),

    /**
     * Writes a message, but never over one of another conversation: senders choose the ids of their
     * messages, and could name any message. With `isNew`, an existing row is only replaced if it
     * couldn't be decrypted, because a message that arrives twice must not undo edits and
     * reactions. If another message already has the id of a new one, the new one gets another id.
     * Returns the message's id.
     */
    upsertMessage: (
      db: AccountDb,
      conversationId: string,
      message: ChatMessage,
      isNew = false,
    ): Promise<MessageRowId> =>
      dbWrite(() => write(db, conversationId, message, isNew), conversationId),

    /**
     * Writes messages like `upsertMessage`, all or none. One transaction is much faster than single
     * writes.
     */
    async upsertMessages(
      db: AccountDb,
      conversationId: string,
      messages: readonly ChatMessage[],
      isNew = false,
    ): Promise<MessageRowId[]> {
      const ids: MessageRowId[] = [];
      const writeAll = () =>
        db.withTransactionAsync(async () => {
          for (const each of messages) ids.push(await write(db, conversationId, each, isNew));
        });
      if (isNew) await writeSafely(dbWrite, db, writeAll, conversationId);
      else await dbWrite(writeAll, conversationId);
      return ids;
    },

    /**
     * Gives a message its final id. If the app is killed on the way, the message remains once,
     * under its old id or the final one. Returns the id of the written row, like `upsertMessage`.
     */
    replaceMessageRow: (
      db: AccountDb,
      conversationId: string,
      formerId: MessageRowId,
      message: ChatMessage,
    ): Promise<MessageRowId> =>
      dbWrite(async () => {
        const id = await freeIdOf(db, conversationId, message);
        await db.withTransactionAsync(async () => {
          // Changes the id of the existing row, because a new row would have to be added to the
          // search index again.
          const { changes } = await db.runAsync(
            'UPDATE OR IGNORE message SET id = ? WHERE id = ? AND conv_id = ?',
            [id, formerId, conversationId],
          );
          if (changes === 0) await db.runAsync('DELETE FROM message WHERE id = ?', [formerId]);
          await writeRow(db, conversationId, { ...message, id });
        });
        return id;
      }, conversationId),

    /**
     * Whether the conversation has messages in the database. Texts in `set_aside_text` count too:
     * the chat hides them because the server seems to have refused them, but they may return.
     */
    conversationHasMessages: (db: AccountDb, conversationId: string): Promise<boolean> =>
      dbWrite(async () => {
        const sql = `SELECT 1 FROM message WHERE conv_id = ?
                     UNION ALL SELECT 1 FROM set_aside_text WHERE conv_id = ? LIMIT 1`;
        return (await db.getFirstAsync(sql, [conversationId, conversationId])) !== null;
      }),

    hasMessage: (db: AccountDb, id: MessageRowId, key?: string): Promise<boolean> =>
      dbWrite(async () => {
        return (await db.getFirstAsync('SELECT 1 FROM message WHERE id = ?', [id])) !== null;
      }, key),

    /**
     * `conversationId` is needed because senders choose the ids of their messages, so another
     * conversation may have a message with the same id.
     */
    deleteMessage: (db: AccountDb, conversationId: string, id: MessageRowId): Promise<void> =>
      dbWrite(async () => {
        const row = [id, conversationId];
        await db.runAsync('DELETE FROM message WHERE id = ? AND conv_id = ?', row);
        // `set_aside_text` may still have a copy of the message, made when the server seemed to
        // have refused it. That copy would bring the deleted text back.
        await db.runAsync('DELETE FROM set_aside_text WHERE id = ? AND conv_id = ?', row);
        // The journal of received messages may still have the deleted message, and would restore
        // it. Messages of other people can have the same name.
        await db.runAsync(
          `DELETE FROM pending_inbound
           WHERE device_hex || ':' || seq = ? AND plaintext IS NOT NULL
             AND peer_did = (SELECT peer_did FROM conversation WHERE id = ?)`,
          [canonicalIdOf(id), conversationId],
        );
      }),
  };
}

/** Does what `upsertMessage` describes. */
async function write(
  db: AccountDb,
  conversationId: string,
  message: ChatMessage,
  isNew: boolean,
): Promise<MessageRowId> {
  if ((await writeRow(db, conversationId, message, isNew)) || !isNew) return message.id;
  const id = await freeIdOf(db, conversationId, message);
  if (id !== message.id) await writeRow(db, conversationId, { ...message, id }, true);
  return id;
}

/** Returns the message's own id, or a new one if another message has it. */
async function freeIdOf(
  db: AccountDb,
  conversationId: string,
  message: ChatMessage,
): Promise<MessageRowId> {
  const sql = 'SELECT * FROM message WHERE id = ?';
  const row = await db.getFirstAsync<MessageRow & { conv_id: string }>(sql, [message.id]);
  if (!row) return message.id;
  const isHere = row.conv_id === conversationId;
  return isHere ? freeRowId(message, messageOfRow(row)) : idWithTextHash(message);
}

/**
 * Returns whether the message was written. It can't replace a message of another conversation. With
 * `isNew`, it can replace only a message that couldn't be decrypted.
 */
function writeRow(
  db: AccountDb,
  conversationId: string,
  message: ChatMessage,
  isNew = false,
): Promise<boolean> {
  const place = { id: message.id, conv_id: conversationId, created_at: message.ts };
  const row = { ...place, ...changingColumnsOf(message) };
  return upsertRow(db, 'message', row, {
    key: 'id',
    kept: ['conv_id', 'created_at'],
    where: `message.conv_id = excluded.conv_id ${isNew ? 'AND message.undecryptable' : ''}`,
  });
}

function createCallRecords({ dbWrite }: ChatDaoPorts) {
  return {
    loadCallRecord: (db: AccountDb, id: MessageRowId, key?: string) =>
      dbWrite(async () => {
        const row = await db.getFirstAsync<
          MessageRow & { conv_id: string; peer_did: string | null }
        >(
          `SELECT message.*, conversation.peer_did FROM message
           JOIN conversation ON conversation.id = message.conv_id WHERE message.id = ?`,
          [id],
        );
        return (
          row && {
            convId: row.conv_id,
            peerDid: receivedDid(row.peer_did) ?? NOBODY,
            message: messageOfRow(row),
          }
        );
      }, key),

    /**
     * If the call is the conversation's last message, updates the copy of its text and time in the
     * conversation's row. `loadChats` sorts by this time.
     */
    updateCallRecordPreview: (
      db: AccountDb,
      conversationId: string,
      { id, text, ts }: ChatMessage,
    ): Promise<void> =>
      dbWrite(async () => {
        await db.runAsync(
          `UPDATE conversation SET last_preview = ?, last_ts = ? WHERE id = ? AND last_msg_id = ?`,
          [encodeBody(text), ts, conversationId, id],
        );
      }, conversationId),
  };
}

/**
 * Makes pages fast to find in long conversations, and own messages by their status. An index holds
 * no data of its own, so it needs no migration.
 */
const ensurePageIndex = (db: AccountDb): Promise<void> =>
  db.execAsync(
    `CREATE INDEX IF NOT EXISTS idx_msg_conv_order ON message (conv_id, ${ORDER_KEY.join(', ')});
     CREATE INDEX IF NOT EXISTS idx_msg_own
       ON message (conv_id, status, ${ORDER_KEY.join(', ')}) WHERE from_me = 1`,
  );

async function withPages(db: AccountDb, rows: ConversationRow[]): Promise<Conversation[]> {
  const ids = JSON.stringify(rows.map(({ id }) => id));
  const pages = await db.getAllAsync<{ page: string }>(NEWEST_PAGES, [ids]);
  return rows.map((row, place) => ({
    ...conversationOf(row),
    ...pageOf(JSON.parse(pages[place]?.page ?? '[]').map(messageRowOf)),
  }));
}

async function readOlderPage(
  db: AccountDb,
  conversationId: string,
  { l, c, dev, seq }: MessageOrder,
  until?: MessageRowId,
): Promise<Page> {
  const key = ORDER_KEY.join(', ');
  // The first condition on the order is redundant, but lets the index jump straight to the
  // position.
  const older = `FROM message WHERE conv_id = ? AND ${ORDER_KEY[0]} <= ? AND (${key}) < (?, ?, ?, ?)`;
  const place = [conversationId, l, l, c, dev, seq];
  const between =
    until &&
    (await db.getFirstAsync<{ n: number }>(
      `SELECT count(*) AS n ${older}
         AND (${key}) >= (SELECT ${key} FROM message WHERE id = ? AND conv_id = ?)`,
      [...place, until, conversationId],
    ));
  const size = PAGE + (between ? between.n : 0);
  const rows = await db.getAllAsync<MessageRow>(
    `SELECT ${MESSAGE_COLUMNS} ${older} ORDER BY ${NEWEST_FIRST} LIMIT ?`,
    [...place, size + 1],
  );
  return pageOf(rows, size);
}

/** Makes a page of the newest rows. One row more than fits shows that there are older messages. */
function pageOf(rows: MessageRow[], size = PAGE): Page {
  const messages = rows.map(messageOfRow).reverse().sort(cmpMessage);
  return { messages: messages.slice(-size), hasMore: rows.length > size };
}

const conversationOf = (row: ConversationRow): Conversation => ({
  id: row.id,
  kind: row.kind ?? 'direct',
  did: receivedDid(row.peer_did) ?? NOBODY,
  ...(row.group_id !== null && { groupId: row.group_id }),
  // Members chose a group's name, and an earlier version may have let it in. A contact's is the
  // user's own remark.
  ...(row.title_cache !== null && {
    name: row.group_id === null ? row.title_cache : (receivedName(row.title_cache) ?? ''),
  }),
  unread: row.unread ?? 0,
  lastReadTs: storedReadMark(row.last_read_ts ?? 0),
  muted: row.muted !== 0,
  messages: [],
  hasMore: true,
});

export const {
  countUnreadBefore,
  unreadMentionsBefore,
  loadChats,
  loadOlderMessages,
  ownMessagesBefore,
  upsertConversation,
  setConversationMutedRow,
  upsertMessage,
  upsertMessages,
  replaceMessageRow,
  conversationHasMessages,
  hasMessage,
  loadCallRecord,
  updateCallRecordPreview,
  deleteMessage,
  deleteConversation,
  searchMessages,
  recentSentFiles,
  peerDidBySenderDevice,
} = createChatDao({ dbWrite });
