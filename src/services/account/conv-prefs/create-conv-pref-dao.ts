import { logFailure } from '@/lib/errors';
import type { SqlValue } from '@/platform/database';
import { storedReadMark } from '@/services/chat/display-time';
import { receivedVersion } from '@/services/store/received-version';
import type { AccountDb } from '@/state/db/create-account-db';
import { type ConversationPref, defaultPref } from './conv-pref-model';

/** The name of the database row that stores how far the settings were loaded from the store. */
export const CONV_PREF_SCOPE = 'conv_pref';

/** The names of the table's columns, with the values for one conversation. */
const toRow = ({ draft, ...pref }: ConversationPref) => ({
  session_id: pref.sessionId,
  pinned: Number(pref.pinned),
  pinned_at: pref.pinnedAt ?? null,
  muted: Number(pref.muted),
  mute_until: pref.muteUntil ?? null,
  read_watermark: pref.readWatermark,
  version: pref.version,
  updated_at: pref.updatedAt,
  hidden: Number(pref.hidden),
  deleted: Number(pref.deleted),
  draft_text: draft?.text ?? null,
  draft_mentions: draft?.mentions?.length ? JSON.stringify(draft.mentions) : null,
  draft_reply_to: draft?.replyToMessageId ?? null,
  draft_updated_at: draft?.updatedAt ?? null,
});

type PrefRow = ReturnType<typeof toRow>;
const COLUMNS = Object.keys(toRow(defaultPref(''))) as (keyof PrefRow)[];

const SELECT = `SELECT ${COLUMNS.join(', ')} FROM conv_pref;`;
const UPSERT = `INSERT INTO conv_pref (${COLUMNS.join(', ')})
  VALUES (${COLUMNS.map(() => '?').join(', ')})
  ON CONFLICT(session_id) DO UPDATE SET
  ${COLUMNS.slice(1)
    .map((column) => `${column} = excluded.${column}`)
    .join(', ')};`;

/** Reads and writes conversation settings in the identity's database. */
export function createConvPrefDao(dbWrite: <T>(task: () => Promise<T>) => Promise<T>) {
  return {
    loadAllPrefs: (db: AccountDb): Promise<ConversationPref[]> =>
      dbWrite(async () => (await db.getAllAsync<PrefRow>(SELECT)).map(fromRow)),

    upsertPref: (db: AccountDb, pref: ConversationPref): Promise<void> =>
      dbWrite(async () => {
        const row = toRow(pref);
        const values: SqlValue[] = COLUMNS.map((column) => row[column]);
        await db.runAsync(UPSERT, values);
      }),

    readCursor: (db: AccountDb, scope: string): Promise<{ cursor: string | null } | null> =>
      dbWrite(() => db.getFirstAsync('SELECT cursor FROM sync_cursor WHERE scope = ?;', [scope])),

    writeCursor: (db: AccountDb, scope: string, cursor: string, time: number): Promise<void> =>
      dbWrite(async () => {
        await db.runAsync(
          `INSERT INTO sync_cursor (scope, cursor, updated_at) VALUES (?, ?, ?)
           ON CONFLICT(scope) DO UPDATE SET cursor = excluded.cursor, updated_at = excluded.updated_at;`,
          [scope, cursor, time],
        );
      }),
  };
}

const fromRow = (row: PrefRow): ConversationPref => ({
  sessionId: row.session_id,
  pinned: row.pinned !== 0,
  pinnedAt: row.pinned_at ?? undefined,
  muted: row.muted !== 0,
  muteUntil: row.mute_until ?? undefined,
  readWatermark: storedReadMark(row.read_watermark),
  version: receivedVersion(row.version),
  updatedAt: row.updated_at,
  hidden: row.hidden !== 0,
  deleted: row.deleted !== 0,
  draft:
    row.draft_text === null
      ? undefined
      : {
          text: row.draft_text,
          mentions: parseMentions(row.draft_mentions),
          replyToMessageId: row.draft_reply_to ?? undefined,
          updatedAt: row.draft_updated_at ?? 0,
        },
});

function parseMentions(text: string | null): string[] | undefined {
  if (!text) return undefined;
  try {
    const mentions: unknown = JSON.parse(text);
    if (!Array.isArray(mentions)) return undefined;
    return mentions.filter((mention) => typeof mention === 'string');
  } catch (error) {
    return logFailure('[conv-prefs] 草稿 mentions 解析失败(当无提及):')(error);
  }
}
