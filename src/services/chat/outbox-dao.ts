import { serverTimeNow } from '@/core/server-clock';
import { storedMessageName } from '@/lib/received-values';
import { dbWrite } from '@/state/db/account-db';
import type { AccountDb } from '@/state/db/create-account-db';
import { upsertRow } from '@/state/db/upsert-row';
import type { MessageRowId } from './chat-records';
import { decodeOutboxPayload, type OutboxPayload } from './outbox-policy';

export type OutboxDao = ReturnType<typeof createOutboxDao>;

export interface OutboxRow extends OutboxHoldInfo {
  id: MessageRowId;
  convId: string;
  payload: OutboxPayload;
  nextAt: number;
}

interface OutboxHoldInfo {
  retry: number;
  createdAt: number;
  /** The sequence number that a failed attempt has used. Later attempts use it again. */
  sentSeq?: number;
}

interface StoredRow {
  id: string;
  conv_id: string;
  payload: unknown;
  retry: number;
  next_at: number;
  created_at: number;
  sent_seq: number | null;
}

interface OutboxDaoPorts {
  dbWrite<T>(task: () => Promise<T>): Promise<T>;
  serverTimeNow(): number;
}

/** The table of own texts whose sending isn't confirmed yet. */
export function createOutboxDao({ dbWrite, serverTimeNow }: OutboxDaoPorts) {
  const run = (db: AccountDb, sql: string, params: (string | number)[]): Promise<void> =>
    dbWrite(async () => {
      await db.runAsync(sql, params);
    });

  return {
    /**
     * Adds a text. If it is already in the outbox, it keeps its number of attempts, its age and its
     * sequence number.
     */
    enqueueOutbox: (
      db: AccountDb,
      row: { id: MessageRowId; convId: string; payload: string; nextAt: number },
    ): Promise<void> =>
      dbWrite(async () => {
        const { id, convId: conv_id, payload, nextAt: next_at } = row;
        const waiting = { id, conv_id, payload, retry: 0, next_at, created_at: serverTimeNow() };
        await upsertRow(db, 'outbox', waiting, { key: 'id', kept: ['retry', 'created_at'] });
      }),

    removeOutbox: (db: AccountDb, id: MessageRowId): Promise<void> =>
      run(db, 'DELETE FROM outbox WHERE id = ?', [id]),

    /** Counts a failed attempt and sets the time of the next one. */
    bumpOutbox: (db: AccountDb, id: MessageRowId, nextAt: number): Promise<void> =>
      run(db, 'UPDATE outbox SET retry = retry + 1, next_at = ? WHERE id = ?', [nextAt, id]),

    holdOutbox: (db: AccountDb, id: MessageRowId, nextAt: number): Promise<void> =>
      run(db, 'UPDATE outbox SET next_at = ? WHERE id = ?', [nextAt, id]),

    /** Stores the sequence number unless there already is one. */
    rememberOutboxSeq: (db: AccountDb, id: MessageRowId, seq: number): Promise<void> =>
      run(db, 'UPDATE outbox SET sent_seq = ? WHERE id = ? AND sent_seq IS NULL', [seq, id]),

    outboxHoldInfoOf: (db: AccountDb, id: MessageRowId): Promise<OutboxHoldInfo | null> =>
      dbWrite(async () => {
        const sql = 'SELECT * FROM outbox WHERE id = ?';
        const row = await db.getFirstAsync<StoredRow>(sql, [id]);
        return row && holdInfoOf(row);
      }),

    async outboxIds(db: AccountDb): Promise<Set<MessageRowId>> {
      const rows = await dbWrite(() => db.getAllAsync<{ id: string }>('SELECT id FROM outbox'));
      return new Set(rows.map(({ id }) => storedMessageName(id)));
    },

    /** The texts whose next attempt is due, oldest first. Without a time, all texts. */
    dueOutbox: (db: AccountDb, now = Number.MAX_SAFE_INTEGER, limit = -1): Promise<OutboxRow[]> =>
      dbWrite(async () => {
        const stored = await db.getAllAsync<StoredRow>(
          'SELECT * FROM outbox WHERE next_at <= ? ORDER BY created_at, rowid LIMIT ?',
          [now, limit],
        );
        const rows: OutboxRow[] = [];
        for (const row of stored) {
          const payload = decodeOutboxPayload(row.payload);
          if (payload) {
            rows.push({
              ...{
                id: storedMessageName(row.id),
                convId: row.conv_id,
                payload,
                nextAt: row.next_at,
              },
              ...holdInfoOf(row),
            });
          } else {
            console.warn('[outbox] 丢弃坏载荷的行 id=', row.id);
            await db.runAsync('DELETE FROM outbox WHERE id = ?', [row.id]);
          }
        }
        return rows;
      }),
  };
}

const holdInfoOf = ({ retry, created_at, sent_seq }: StoredRow): OutboxHoldInfo => ({
  ...{ retry, createdAt: created_at },
  ...(sent_seq !== null && { sentSeq: sent_seq }),
});

export const {
  enqueueOutbox,
  removeOutbox,
  bumpOutbox,
  holdOutbox,
  outboxHoldInfoOf,
  dueOutbox,
  outboxIds,
  rememberOutboxSeq,
} = createOutboxDao({ dbWrite, serverTimeNow });
