import type { Did, DidHex } from '@/lib/did';
import { NOBODY, receivedDid, storedMessageName } from '@/lib/received-values';
import type { MessageRowId } from '@/services/chat/chat-records';
import type { PendingReason } from '@/services/relay/inbound/protocol-policy';
import type { AccountDb } from '@/state/db/create-account-db';
import { writeSafely } from '@/state/db/safe-commit';

/** A received message that isn't part of its conversation yet, without its bytes. */
export interface PendingHead {
  /** See `journalIdOf`. */
  id: string;
  /** The other party of the conversation. Empty if the message names none. */
  peerDid: Did;
  senderHex: DidHex;
  deviceHex: string;
  seq: number;
  messageType: number;
  isOpened: boolean;
  tries: number;
  /** When the message arrived, as server time in milliseconds. `lastTry` has the same form. */
  firstSeen: number;
  lastTry: number | null;
  /** Why the last attempt to decrypt the message failed. */
  reason: PendingReason | null;
  /**
   * How many sessions with the sending device had been dropped when the message was written into
   * the journal. This tells which session should decrypt it. -1 if unknown.
   */
  gen: number;
  /**
   * If the message was refused because its sender was blocked: when that block began, as the store
   * says, or 0 if it doesn't. Null for all other messages.
   */
  blockedSince: number | null;
}

export interface PendingInboundItem extends PendingHead {
  /**
   * The whole encoded relay message, because its encrypted content alone isn't enough to decrypt it
   * later.
   */
  wire: Uint8Array;
  plaintext: Uint8Array | null;
}

/** A message to be written into the journal. */
export type NewPendingInboundItem = Omit<
  PendingInboundItem,
  'isOpened' | 'tries' | 'firstSeen' | 'lastTry' | 'blockedSince'
>;

/** What is needed to find a received message in its chat. */
export type MessageInChat = Pick<PendingHead, 'id' | 'peerDid' | 'deviceHex' | 'seq'>;

/** The id of a received message in the chat with its sender. */
export const nameInChat = ({
  deviceHex,
  seq,
}: Pick<PendingHead, 'deviceHex' | 'seq'>): MessageRowId =>
  storedMessageName(`${deviceHex}:${seq}`);

type PendingHeadRow = Omit<PendingHead, 'peerDid' | 'isOpened'> & {
  peerDid: string;
  isOpened: number;
};

/**
 * How many messages are kept of one sender that can't be decrypted, or came while the sender was
 * blocked. Anybody can send such messages.
 */
const MOST_KEPT = 500;
/** How many bytes are kept of what a sender has written while they were blocked. */
const MOST_BYTES_FROM_BLOCKED = 4_000_000;

/**
 * Why decrypting has failed, for messages that may not come from the sender that they name. Such a
 * message never replaces one that has failed for another reason.
 */
const DOUBTFUL = "'unproven', 'unlisted'";

const HEAD = `id, peer_did AS peerDid, sender_hex AS senderHex, device_hex AS deviceHex, seq,
  message_type AS messageType, plaintext IS NOT NULL AS isOpened, tries, first_seen AS firstSeen,
  last_try AS lastTry, reason, coalesce(gen, -1) AS gen, blocked_since AS blockedSince`;

/**
 * If a sender has more than `MOST_KEPT` messages that can't be decrypted or shown, deletes the
 * surplus: first those that aren't tried again or may be forged, then the oldest. Messages whose
 * keys couldn't be read or fetched don't count.
 */
const SURPLUS = `DELETE FROM pending_inbound WHERE id IN (
  SELECT id FROM pending_inbound
  WHERE sender_hex = ? AND (blocked_since IS NOT NULL
    OR plaintext IS NULL AND reason NOT IN ('storage', 'no-ik'))
  ORDER BY reason IN ('hopeless', 'forged', ${DOUBTFUL}), first_seen DESC, seq DESC
  LIMIT -1 OFFSET ${MOST_KEPT})`;

/** Deletes the oldest of what a blocked sender has written, if it is more than this device keeps. */
const SURPLUS_BYTES = `DELETE FROM pending_inbound WHERE id IN (
  SELECT id FROM (
    SELECT id, sum(length(wire) + length(plaintext)) OVER (ORDER BY first_seen DESC, seq DESC) AS bytes
    FROM pending_inbound WHERE sender_hex = ? AND blocked_since IS NOT NULL)
  WHERE bytes > ${MOST_BYTES_FROM_BLOCKED})`;

interface PendingInboundDaoPorts {
  /**
   * Runs a task in the database queue. `queueKey` is the DID of a peer: while this peer is calling,
   * the tasks with this key run first.
   */
  dbWrite<T>(task: () => Promise<T>, queueKey?: string): Promise<T>;
  serverTimeNow(): number;
  isCountable(reason: PendingReason): boolean;
}

const INSERT = `INSERT INTO pending_inbound (id, peer_did, sender_hex, device_hex, seq,
  message_type, wire, tries, first_seen, last_try, plaintext, reason, gen)
  VALUES (?, ?, ?, ?, ?, ?, ?, 0, ?, NULL, ?, ?, ?)`;

/**
 * The journal of received messages, in the identity's database. A message stays in it until it is
 * part of its conversation or given up. Reads wait in the database queue too, so that they see
 * every earlier write.
 */
export function createPendingInboundDao({
  dbWrite,
  serverTimeNow,
  isCountable,
}: PendingInboundDaoPorts) {
  const list = (db: AccountDb, where: string, params: string[], queueKey: string | undefined) =>
    dbWrite(async () => {
      const query = `SELECT ${HEAD} FROM pending_inbound WHERE ${where} ORDER BY seq`;
      return (await db.getAllAsync<PendingHeadRow>(query, params)).map(headOf);
    }, queueKey);

  const change = (db: AccountDb, sql: string, params: (string | number)[], queueKey?: string) =>
    dbWrite(async () => void (await db.runAsync(sql, params)), queueKey);

  return {
    /**
     * Writes received messages into the journal, all or none. A message that was already decrypted
     * is never replaced, because anybody can send a forged one under the same number. When a
     * message was decrypted, the attempts to add it to its chat are counted from 0.
     */
    async journalBatch(db: AccountDb, items: readonly NewPendingInboundItem[]): Promise<void> {
      if (items.length === 0) return;
      const now = serverTimeNow();
      const insertAll = async () => {
        for (const item of items) {
          await db.runAsync(
            `${INSERT}
             ON CONFLICT (id) DO UPDATE SET
               peer_did = excluded.peer_did,
               message_type = excluded.message_type,
               wire = excluded.wire,
               plaintext = excluded.plaintext,
               reason = CASE WHEN excluded.plaintext IS NULL THEN excluded.reason END,
               tries = CASE WHEN excluded.plaintext IS NULL THEN tries ELSE 0 END
             WHERE plaintext IS NULL AND (excluded.plaintext IS NOT NULL
               OR excluded.reason NOT IN (${DOUBTFUL}) OR reason IN (${DOUBTFUL}))`,
            [...addressOf(item), item.wire, now, item.plaintext, item.reason, item.gen],
          );
        }
        const closed = items.filter(({ plaintext }) => !plaintext);
        for (const sender of new Set(closed.map(({ senderHex }) => senderHex))) {
          await db.runAsync(SURPLUS, [sender]);
        }
      };
      // Several messages are written in one transaction. A single one needs none, and most messages
      // arrive alone.
      const write = items.length === 1 ? insertAll : () => db.withTransactionAsync(insertAll);
      await writeSafely(dbWrite, db, write, commonPeer(items));
    },

    listPendingByDevice: (
      db: AccountDb,
      sender: DidHex,
      deviceHex: string,
    ): Promise<PendingHead[]> =>
      list(db, 'sender_hex = ? AND device_hex = ?', [sender, deviceHex], receivedDid(sender)),

    listPendingByPeer: (db: AccountDb, peer: Did): Promise<PendingHead[]> =>
      list(db, 'peer_did = ?', [peer], peer || undefined),

    /**
     * Reads the given messages with their bytes. Ask only for those that are needed now: there may
     * be hundreds, and each may be long.
     */
    readPending: async (
      db: AccountDb,
      heads: readonly PendingHead[],
    ): Promise<PendingInboundItem[]> => {
      if (heads.length === 0) return [];
      const ids = JSON.stringify(heads.map(({ id }) => id));
      return dbWrite(async () => {
        const rows = await db.getAllAsync<PendingHeadRow & Bytes>(
          `SELECT ${HEAD}, wire, plaintext FROM pending_inbound
           WHERE id IN (SELECT value FROM json_each(?)) ORDER BY seq`,
          [ids],
        );
        return rows.map(headOf);
      }, commonPeer(heads));
    },

    notePendingFailure: (
      db: AccountDb,
      id: string,
      reason: PendingReason,
      queueKey?: string,
    ): Promise<void> =>
      change(
        db,
        'UPDATE pending_inbound SET tries = tries + ?, reason = ?, last_try = ? WHERE id = ?',
        [isCountable(reason) ? 1 : 0, reason, serverTimeNow(), id],
        queueKey,
      ),

    /**
     * Counts a failed attempt to add a message to its conversation. Has no effect if the message
     * wasn't decrypted.
     */
    notePendingMergeFailure: (db: AccountDb, id: string, queueKey?: string): Promise<void> =>
      change(
        db,
        `UPDATE pending_inbound SET tries = tries + 1, last_try = ?
         WHERE id = ? AND plaintext IS NOT NULL`,
        [serverTimeNow(), id],
        queueKey,
      ),

    /**
     * Keeps decrypted messages for later because their sender is blocked. See `fromBlocked` in
     * `inbound-journal`.
     */
    keepFromBlocked: (
      db: AccountDb,
      ids: readonly string[],
      sender: DidHex,
      since: number,
    ): Promise<void> =>
      dbWrite(async () => {
        // If the sender is blocked again before a message was shown, the first block still counts.
        const sql = `UPDATE pending_inbound SET blocked_since = coalesce(blocked_since, ?)
          WHERE id IN (SELECT value FROM json_each(?))`;
        await db.runAsync(sql, [since, JSON.stringify(ids)]);
        await db.runAsync(SURPLUS, [sender]);
        await db.runAsync(SURPLUS_BYTES, [sender]);
      }, receivedDid(sender)),

    /** Deletes what `keepFromBlocked` has kept of a peer. */
    forgetFromBlocked: (db: AccountDb, peer: Did): Promise<void> =>
      change(
        db,
        'DELETE FROM pending_inbound WHERE peer_did = ? AND blocked_since IS NOT NULL',
        [peer],
        peer,
      ),

    async deletePendingMany(
      db: AccountDb,
      ids: readonly string[],
      queueKey?: string,
    ): Promise<void> {
      if (ids.length === 0) return;
      const sql = 'DELETE FROM pending_inbound WHERE id IN (SELECT value FROM json_each(?))';
      await change(db, sql, [JSON.stringify(ids)], queueKey);
    },

    /**
     * Returns the ids of those messages that are already in the chat with their peer. A notice that
     * stands in place of an unreadable message doesn't count. Neither do messages of other chats:
     * their senders can give them the same name, and the message then has a hash behind its own.
     */
    async existingMessageIds(
      db: AccountDb,
      messages: readonly MessageInChat[],
      queueKey?: string,
    ): Promise<string[]> {
      if (messages.length === 0) return [];
      const sought = messages.map((message) => [message.id, message.peerDid, nameInChat(message)]);
      return dbWrite(async () => {
        const rows = await db.getAllAsync<{ id: string }>(
          `WITH sought AS (
             SELECT json_extract(value, '$[0]') AS id, json_extract(value, '$[1]') AS peer,
               json_extract(value, '$[2]') AS name FROM json_each(?)
           )
           SELECT id FROM sought WHERE EXISTS (
             SELECT 1 FROM message JOIN conversation ON conversation.id = conv_id
             WHERE (message.id = name OR (message.id > name || '~' AND message.id < name || '~g'))
               AND coalesce(undecryptable, 0) = 0 AND peer_did = peer)`,
          [JSON.stringify(sought)],
        );
        return rows.map(({ id }) => id);
      }, queueKey);
    },

    /**
     * Writes a message that isn't decrypted. If the journal already has it decrypted, nothing
     * changes.
     */
    putPending: (
      db: AccountDb,
      item: Omit<NewPendingInboundItem, 'plaintext' | 'reason' | 'gen'>,
    ): Promise<void> =>
      dbWrite(async () => {
        await db.runAsync(
          `${INSERT}
           ON CONFLICT (id) DO UPDATE SET
             peer_did = excluded.peer_did,
             message_type = excluded.message_type,
             wire = excluded.wire
           WHERE plaintext IS NULL`,
          [...addressOf(item), item.wire, serverTimeNow(), null, null, -1],
        );
      }, item.peerDid || undefined),

    removePending: (db: AccountDb, id: string): Promise<void> =>
      change(db, 'DELETE FROM pending_inbound WHERE id = ?', [id]),

    notePendingTry: (db: AccountDb, id: string): Promise<void> =>
      change(db, 'UPDATE pending_inbound SET tries = tries + 1, last_try = ? WHERE id = ?', [
        serverTimeNow(),
        id,
      ]),

    countPendingByDevice: (db: AccountDb, sender: DidHex, deviceHex: string): Promise<number> =>
      dbWrite(async () => {
        const row = await db.getFirstAsync<{ n: number }>(
          'SELECT count(*) AS n FROM pending_inbound WHERE sender_hex = ? AND device_hex = ?',
          [sender, deviceHex],
        );
        return row?.n ?? 0;
      }, receivedDid(sender)),
  };
}

const addressOf = (item: Omit<NewPendingInboundItem, 'plaintext' | 'reason' | 'gen'>) => [
  item.id,
  item.peerDid,
  item.senderHex,
  item.deviceHex,
  item.seq,
  item.messageType,
];

type Bytes = Pick<PendingInboundItem, 'wire' | 'plaintext'>;

function commonPeer(items: readonly Pick<PendingHead, 'peerDid'>[]): Did | undefined {
  const [peer, ...others] = new Set(items.map(({ peerDid }) => peerDid));
  return peer && others.length === 0 ? peer : undefined;
}

const headOf = <Row extends PendingHeadRow>({ peerDid, isOpened, ...row }: Row) => ({
  ...row,
  peerDid: receivedDid(peerDid) ?? NOBODY,
  isOpened: isOpened !== 0,
});
