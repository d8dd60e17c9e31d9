import { decodeBody } from './body-codec';
import type { AccountDb } from './create-account-db';

export interface MigrationDeps {
  /** The part of a message that the search should find. */
  searchableText(body: string): string;
}

export interface Migration {
  version: number;
  sql?: string;
  run?(db: AccountDb, deps: MigrationDeps): Promise<void>;
}

type IndexedColumn = 'body' | 'search_text';

/** Released migrations must never change. Version 11 does not exist. */
export const MIGRATIONS: readonly Migration[] = [
  {
    version: 1,
    sql: `
      CREATE TABLE IF NOT EXISTS conversation (
        id TEXT PRIMARY KEY,
        kind TEXT NOT NULL,
        peer_did TEXT,
        group_id TEXT,
        title_cache TEXT,
        last_msg_id TEXT,
        last_preview TEXT,
        last_ts INTEGER,
        unread INTEGER NOT NULL DEFAULT 0,
        muted INTEGER NOT NULL DEFAULT 0,
        pinned INTEGER NOT NULL DEFAULT 0,
        updated_at INTEGER NOT NULL
      );
      CREATE TABLE IF NOT EXISTS message (
        id TEXT PRIMARY KEY,
        conv_id TEXT NOT NULL REFERENCES conversation(id) ON DELETE CASCADE,
        sender TEXT,
        from_me INTEGER NOT NULL DEFAULT 0,
        type TEXT NOT NULL DEFAULT 'text',
        body TEXT,
        status TEXT,
        key_epoch INTEGER,
        server_seq INTEGER,
        ts INTEGER NOT NULL,
        created_at INTEGER NOT NULL
      );
      CREATE INDEX IF NOT EXISTS idx_msg_conv_ts ON message (conv_id, ts);
      CREATE INDEX IF NOT EXISTS idx_msg_conv_seq ON message (conv_id, server_seq);
      CREATE TABLE IF NOT EXISTS contact (
        peer_did TEXT PRIMARY KEY,
        state TEXT NOT NULL,
        remark TEXT,
        nickname TEXT,
        username TEXT,
        avatar_ref TEXT,
        prev_state TEXT,
        dirty INTEGER NOT NULL DEFAULT 0,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL
      );
      CREATE TABLE IF NOT EXISTS my_group_ref (
        group_id TEXT PRIMARY KEY,
        role TEXT,
        joined_at INTEGER,
        muted INTEGER DEFAULT 0
      );
      CREATE TABLE IF NOT EXISTS group_member (
        group_id TEXT,
        member_ref TEXT,
        role TEXT,
        joined_epoch INTEGER,
        status TEXT,
        PRIMARY KEY (group_id, member_ref)
      );
      CREATE TABLE IF NOT EXISTS ratchet_session (
        peer_device_id TEXT PRIMARY KEY,
        blob BLOB NOT NULL,
        updated_at INTEGER
      );
      CREATE TABLE IF NOT EXISTS outbox (
        id TEXT PRIMARY KEY,
        conv_id TEXT,
        payload BLOB,
        retry INTEGER DEFAULT 0,
        next_at INTEGER,
        created_at INTEGER
      );
      CREATE TABLE IF NOT EXISTS sync_cursor (
        scope TEXT PRIMARY KEY,
        cursor TEXT,
        updated_at INTEGER
      );
      CREATE VIRTUAL TABLE IF NOT EXISTS message_fts
        USING fts5(body, content='message', content_rowid='rowid');`,
  },
  {
    version: 2,
    sql: `
      ALTER TABLE message ADD COLUMN order_l INTEGER;
      ALTER TABLE message ADD COLUMN order_c INTEGER;
      ALTER TABLE message ADD COLUMN order_dev TEXT;
      ALTER TABLE message ADD COLUMN order_seq INTEGER;
      ALTER TABLE message ADD COLUMN sent_seq INTEGER;
      ALTER TABLE message ADD COLUMN sent_dev TEXT;
      ALTER TABLE message ADD COLUMN undecryptable INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE message ADD COLUMN error TEXT;`,
  },
  { version: 3, sql: `DROP TABLE IF EXISTS message_fts; ${searchIndexOver('body')}` },
  { version: 4, sql: 'ALTER TABLE message ADD COLUMN reactions TEXT;' },
  {
    version: 5,
    sql: `
      CREATE TABLE IF NOT EXISTS conv_pref (
        session_id TEXT PRIMARY KEY,
        pinned INTEGER NOT NULL DEFAULT 0,
        pinned_at INTEGER,
        muted INTEGER NOT NULL DEFAULT 0,
        mute_until INTEGER,
        read_watermark INTEGER NOT NULL DEFAULT 0,
        version INTEGER NOT NULL DEFAULT 0,
        updated_at INTEGER NOT NULL DEFAULT 0,
        hidden INTEGER NOT NULL DEFAULT 0,
        deleted INTEGER NOT NULL DEFAULT 0,
        draft_text TEXT,
        draft_mentions TEXT,
        draft_reply_to TEXT,
        draft_updated_at INTEGER
      );
      CREATE INDEX IF NOT EXISTS idx_conv_pref_version ON conv_pref (version);`,
  },
  {
    version: 6,
    sql: 'ALTER TABLE conversation ADD COLUMN last_read_ts INTEGER NOT NULL DEFAULT 0;',
  },
  { version: 7, sql: 'ALTER TABLE message ADD COLUMN payload TEXT;' },
  {
    version: 8,
    sql: `
      ALTER TABLE message ADD COLUMN search_text TEXT;
      DROP TRIGGER IF EXISTS message_ai;
      DROP TRIGGER IF EXISTS message_ad;
      DROP TRIGGER IF EXISTS message_au;
      DROP TABLE IF EXISTS message_fts;`,
    run: fillSearchText,
  },
  { version: 9, sql: 'ALTER TABLE contact ADD COLUMN remark_at INTEGER NOT NULL DEFAULT 0;' },
  {
    version: 10,
    sql: `
      ALTER TABLE message ADD COLUMN sender_sign_pub TEXT;
      ALTER TABLE message ADD COLUMN pseudonym TEXT;`,
  },
  {
    version: 12,
    sql: `
      CREATE TABLE IF NOT EXISTS pending_inbound (
        id TEXT PRIMARY KEY,
        peer_did TEXT NOT NULL,
        sender_hex TEXT NOT NULL,
        device_hex TEXT NOT NULL,
        seq INTEGER NOT NULL,
        message_type INTEGER NOT NULL,
        wire BLOB NOT NULL,
        tries INTEGER NOT NULL DEFAULT 0,
        first_seen INTEGER NOT NULL,
        last_try INTEGER
      );
      CREATE INDEX IF NOT EXISTS idx_pending_sender
        ON pending_inbound (sender_hex, device_hex, seq);
      CREATE INDEX IF NOT EXISTS idx_pending_peer ON pending_inbound (peer_did, seq);`,
  },
  {
    version: 13,
    sql: `
      CREATE TABLE IF NOT EXISTS message_translation (
        message_id TEXT NOT NULL,
        tgt_lang TEXT NOT NULL,
        src_lang TEXT,
        translation TEXT NOT NULL,
        kind TEXT NOT NULL,
        created_at INTEGER NOT NULL,
        PRIMARY KEY (message_id, tgt_lang)
      );
      CREATE INDEX IF NOT EXISTS idx_msg_trans_msg ON message_translation (message_id);`,
  },
  { version: 14, sql: 'ALTER TABLE outbox ADD COLUMN sent_seq INTEGER;' },
  {
    version: 15,
    sql: `
      ALTER TABLE pending_inbound ADD COLUMN plaintext BLOB;
      ALTER TABLE pending_inbound ADD COLUMN reason TEXT;
      ALTER TABLE pending_inbound ADD COLUMN gen INTEGER NOT NULL DEFAULT -1;`,
  },
  {
    version: 16,
    sql: `
      CREATE TABLE IF NOT EXISTS receipt_exclusion (
        peer_hex TEXT NOT NULL,
        sender_dev TEXT NOT NULL,
        ranges TEXT NOT NULL,
        open INTEGER NOT NULL DEFAULT 0,
        PRIMARY KEY (peer_hex, sender_dev)
      );
      CREATE TABLE IF NOT EXISTS receipt_cache (
        peer_hex TEXT NOT NULL,
        ack_dev TEXT NOT NULL,
        kind TEXT NOT NULL,
        w TEXT NOT NULL,
        exclusions TEXT NOT NULL,
        PRIMARY KEY (peer_hex, ack_dev, kind)
      );`,
  },
  {
    version: 17,
    sql: `
      CREATE TABLE IF NOT EXISTS avatar_display (
        entity_kind TEXT NOT NULL CHECK (entity_kind IN ('user', 'group')),
        entity_id TEXT NOT NULL,
        avatar_ref TEXT NOT NULL,
        file_uri TEXT NOT NULL,
        PRIMARY KEY (entity_kind, entity_id)
      );
      CREATE INDEX IF NOT EXISTS avatar_display_ref ON avatar_display (avatar_ref);`,
  },
  { version: 18, run: addMuteUntil },
  {
    // Corrects the kind of private groups that older versions have stored as ordinary ones. Their
    // messages name the sender by a signing key instead of a DID.
    version: 19,
    sql: `
      UPDATE conversation SET kind = 'privacy'
      WHERE kind = 'group' AND group_id IS NOT NULL AND EXISTS (
        SELECT 1 FROM message
        WHERE conv_id = conversation.id AND (
          (length(sender_sign_pub) = 64 AND sender_sign_pub NOT GLOB '*[^0-9a-fA-F]*')
          OR (
            from_me = 1
            AND instr(message.id, ':') = 65
            AND substr(message.id, 1, 64) NOT GLOB '*[^0-9a-fA-F]*'
            AND substr(message.id, 66) GLOB '[1-9]*'
            AND substr(message.id, 66) NOT GLOB '*[^0-9]*'
          )
        )
      );`,
  },
  {
    // A group that is added to the list of dissolved groups is removed from the list of
    // memberships, and the other way round.
    version: 20,
    sql: `
      CREATE TABLE IF NOT EXISTS local_group_dissolution (group_id TEXT PRIMARY KEY);
      CREATE TRIGGER IF NOT EXISTS group_dissolution_remove_membership
        AFTER INSERT ON local_group_dissolution BEGIN
          DELETE FROM my_group_ref WHERE group_id = new.group_id;
        END;
      CREATE TRIGGER IF NOT EXISTS group_membership_clear_dissolution
        AFTER INSERT ON my_group_ref BEGIN
          DELETE FROM local_group_dissolution WHERE group_id = new.group_id;
        END;`,
  },
  {
    // `unsent_change`: own edits and reactions that the relay doesn't have yet. `early_change`:
    // received edits and reactions whose message hasn't arrived yet.
    version: 21,
    sql: `
      CREATE TABLE IF NOT EXISTS unsent_change (
        conv_id TEXT NOT NULL,
        message_id TEXT NOT NULL,
        emoji TEXT NOT NULL,
        begun_at INTEGER NOT NULL,
        changed_at INTEGER NOT NULL,
        was_on INTEGER NOT NULL,
        PRIMARY KEY (message_id, emoji)
      );
      CREATE TABLE IF NOT EXISTS early_change (
        chat TEXT NOT NULL,
        message_id TEXT NOT NULL,
        change TEXT NOT NULL,
        kept_at INTEGER NOT NULL,
        PRIMARY KEY (chat, message_id, change)
      );`,
  },
  {
    // A translation belongs to one wording of a message, so it is deleted when the text changes.
    version: 22,
    sql: `
      CREATE TRIGGER IF NOT EXISTS message_translation_of_former_text
        AFTER UPDATE OF body ON message WHEN old.body IS NOT new.body BEGIN
          DELETE FROM message_translation WHERE message_id = old.id;
        END;
      CREATE TRIGGER IF NOT EXISTS message_translation_of_deleted
        AFTER DELETE ON message BEGIN
          DELETE FROM message_translation WHERE message_id = old.id;
        END;`,
  },
  {
    // The names and pictures that people have chosen for themselves, so that they can be shown
    // offline.
    version: 23,
    sql: `
      CREATE TABLE IF NOT EXISTS peer_card (
        did TEXT PRIMARY KEY,
        nickname TEXT,
        username TEXT,
        avatar_ref TEXT
      );
      CREATE TRIGGER IF NOT EXISTS peer_card_of_deleted_conversation
        AFTER DELETE ON conversation BEGIN
          DELETE FROM peer_card WHERE did = old.peer_did;
        END;`,
  },
  {
    // Deletes messages that were left behind when their conversation was deleted while another
    // identity's database was open.
    version: 24,
    sql: 'DELETE FROM message WHERE conv_id NOT IN (SELECT id FROM conversation);',
  },
  {
    // An index for finding the newest own messages. If it covered all messages, SQLite would also
    // use it in searches for short words, which would be slower.
    version: 25,
    sql: 'CREATE INDEX IF NOT EXISTS idx_msg_sent ON message (ts) WHERE from_me = 1;',
  },
  {
    // Remembers which group messages the user has deleted, so that they don't reappear when the
    // group's messages are fetched from the server again.
    version: 26,
    sql: `
      CREATE TABLE IF NOT EXISTS deleted_message (
        name TEXT PRIMARY KEY,
        deleted_at INTEGER NOT NULL
      );`,
  },
  {
    // Remembers which media files deleted messages used, until the files are deleted too. In the
    // text of a message with media, "media:" comes after a few special characters, so it is
    // searched for in the first 20.
    version: 27,
    sql: `
      CREATE TABLE IF NOT EXISTS deleted_media (
        id INTEGER PRIMARY KEY,
        body TEXT,
        payload TEXT
      );
      CREATE TRIGGER IF NOT EXISTS media_of_deleted_message
        AFTER DELETE ON message
        WHEN instr(substr(old.body, 1, 20), 'media:') OR old.payload LIKE '%"linkPreview"%'
        BEGIN
          INSERT INTO deleted_media (body, payload) VALUES (old.body, old.payload);
        END;`,
  },
  {
    // Older conversations have no time up to which they were read. Without unread messages, that is
    // the time of their last received message.
    version: 28,
    sql: `
      UPDATE conversation SET last_read_ts = COALESCE(
        (SELECT MAX(ts) FROM message WHERE conv_id = conversation.id AND from_me = 0), 0
      ) WHERE last_read_ts = 0 AND unread = 0;`,
  },
  {
    // Adds a table for group texts that were taken out of their chat, because the group's store
    // seems to have refused them. A text that arrives after all is deleted from the table. It is
    // found by its id and its sender, because members choose the ids of their messages. If another
    // message already has that id, the text that arrives is saved under the id with "~" and a hash
    // added.
    version: 29,
    sql: `
      CREATE TABLE IF NOT EXISTS set_aside_text (
        id TEXT NOT NULL,
        conv_id TEXT NOT NULL,
        sender TEXT NOT NULL,
        ts INTEGER NOT NULL,
        message TEXT NOT NULL,
        PRIMARY KEY (id, conv_id, sender)
      );
      CREATE TRIGGER IF NOT EXISTS set_aside_text_that_arrived
        AFTER INSERT ON message BEGIN
          DELETE FROM set_aside_text
          WHERE id IN (new.id, substr(new.id, 1, instr(new.id, '~') - 1)) AND conv_id = new.conv_id
            AND sender = COALESCE(new.sender, new.sender_sign_pub, '');
        END;`,
  },
  {
    // The ids of messages in the journal begin with the sender: see `journalIdOf`.
    version: 30,
    sql: "UPDATE pending_inbound SET id = sender_hex || '/' || device_hex || ':' || seq;",
  },
  {
    // Former versions stored DIDs as the user had typed them, for example in capital letters. They
    // get their standard spelling, in which they are looked up. If a contact, a card or a member is
    // there twice, the entry that already had it stays. Anything that isn't a DID stays as it is.
    version: 31,
    sql: [
      ['contact', 'peer_did'],
      ['peer_card', 'did'],
      ['group_member', 'member_ref'],
      ['conversation', 'peer_did'],
    ]
      .map(([table = '', column = '']) => {
        const typed = `replace(trim(${column}), '-', '')`;
        const body = `lower(substr(${typed}, -32))`;
        // The lengths are those of the digits alone, and with each of the two prefixes.
        const isOdd = `${column} <> 'did:zq:' || ${body} AND ${body} NOT GLOB '*[^0-9a-f]*'
          AND length(${typed}) IN (32, length('did:zq:') + 32, length('did:pralwen:') + 32)`;
        return `
          UPDATE OR IGNORE ${table} SET ${column} = 'did:zq:' || ${body} WHERE ${isOdd};
          DELETE FROM ${table} WHERE ${isOdd};`;
      })
      .join(''),
  },
  { version: 32, sql: 'ALTER TABLE pending_inbound ADD COLUMN blocked_since INTEGER;' },
];

export const MAX_MIGRATION_VERSION = Math.max(...MIGRATIONS.map(({ version }) => version));

/** The search index stores no texts of its own. Triggers update it when the column changes. */
function searchIndexOver(column: IndexedColumn): string {
  const { remove, add } = indexChanges(column);
  return `
    CREATE VIRTUAL TABLE message_fts
      USING fts5(${column}, content='message', content_rowid='rowid', tokenize='trigram');
    CREATE TRIGGER IF NOT EXISTS message_ai AFTER INSERT ON message BEGIN ${add} END;
    CREATE TRIGGER IF NOT EXISTS message_ad AFTER DELETE ON message BEGIN ${remove} END;
    CREATE TRIGGER IF NOT EXISTS message_au AFTER UPDATE ON message BEGIN ${remove} ${add} END;
    INSERT INTO message_fts (message_fts) VALUES ('rebuild');`;
}

function indexChanges(column: IndexedColumn) {
  return {
    remove: `INSERT INTO message_fts (message_fts, rowid, ${column})
    VALUES ('delete', old.rowid, old.${column});`,
    add: `INSERT INTO message_fts (rowid, ${column}) VALUES (new.rowid, new.${column});`,
  };
}

/**
 * Updates the search index only when a text changes. Most updates change a receipt or a reaction,
 * and indexing the same text again would take most of their time. The index itself stays the same,
 * so the database needs no new version for this.
 */
export async function indexChangedTextsOnly(db: AccountDb): Promise<void> {
  const guard = 'WHEN old.search_text IS NOT new.search_text';
  const query = "SELECT 1 FROM sqlite_master WHERE name = 'message_au' AND NOT instr(sql, ?)";
  if (!(await db.getFirstAsync(query, [guard]))) return;
  const { remove, add } = indexChanges('search_text');
  await db.withTransactionAsync(() =>
    db.execAsync(`
      DROP TRIGGER message_au;
      CREATE TRIGGER message_au AFTER UPDATE ON message ${guard} BEGIN ${remove} ${add} END;`),
  );
}

async function fillSearchText(db: AccountDb, { searchableText }: MigrationDeps): Promise<void> {
  const rows = await db.getAllAsync<{ rowid: number; body: string | null }>(
    'SELECT rowid, body FROM message',
  );
  for (const { rowid, body } of rows) {
    await db.runAsync('UPDATE message SET search_text = ? WHERE rowid = ?', [
      searchableText(decodeBody(body)),
      rowid,
    ]);
  }
  console.log(`[db] v8 回填可搜索正文:${rows.length} 条`);
  await db.execAsync(searchIndexOver('search_text'));
}

/** Adds the column only if it is missing, because some databases already have it. */
async function addMuteUntil(db: AccountDb): Promise<void> {
  const columns = await db.getAllAsync<{ name: string }>('PRAGMA table_info(group_member);');
  if (columns.some(({ name }) => name === 'mute_until')) return;
  await db.execAsync('ALTER TABLE group_member ADD COLUMN mute_until INTEGER NOT NULL DEFAULT 0;');
}
