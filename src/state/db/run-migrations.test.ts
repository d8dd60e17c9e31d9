import { afterEach, expect, test, vi } from 'vitest';
import { openDatabase } from '@/platform/database';
import { encodeBody } from './body-codec';
import type { AccountDb } from './create-account-db';
import { MAX_MIGRATION_VERSION, MIGRATIONS } from './migrations';
import { runMigrations } from './run-migrations';

const deps = { searchableText: (body: string) => body.replace('\0', '').toUpperCase() };

const log = vi.spyOn(console, 'log').mockReturnValue();
afterEach(() => log.mockClear());

let lastFile = 0;

async function openAt(version = 0): Promise<AccountDb> {
  const db = await openDatabase(`migrations-${++lastFile}.db`, '0f'.repeat(32));
  await db.execAsync('PRAGMA foreign_keys=ON; PRAGMA synchronous=OFF;');
  for (const { sql, run } of MIGRATIONS.filter((migration) => migration.version <= version)) {
    if (sql) await db.execAsync(sql);
    await run?.(db, deps);
  }
  await db.execAsync(`PRAGMA user_version = ${version};`);
  return db;
}

const versionOf = async (db: AccountDb) =>
  (await db.getFirstAsync<{ user_version: number }>('PRAGMA user_version;'))?.user_version;

async function schemaOf(db: AccountDb) {
  const rows = await db.getAllAsync<{ entry: string }>(`
    SELECT m.type || ' ' || m.name || coalesce(': ' || group_concat(
      c.name || ' ' || c.type || iif(c."notnull", '!', '') || coalesce('=' || c.dflt_value, '') ||
      iif(c.pk, '#' || c.pk, ''), ', '), '') AS entry
    FROM sqlite_master m LEFT JOIN pragma_table_info(m.name) c ON m.type = 'table'
    WHERE m.name NOT LIKE 'sqlite_%' AND m.name NOT LIKE 'message_fts_%'
    GROUP BY m.name ORDER BY m.type DESC, m.name`);
  return rows.map(({ entry }) => entry);
}

const addConversation = (
  db: AccountDb,
  id: string,
  kind = 'direct',
  groupId: string | null = null,
) =>
  db.runAsync('INSERT INTO conversation (id, kind, group_id, updated_at) VALUES (?, ?, ?, 0)', [
    id,
    kind,
    groupId,
  ]);

const addMessage = (db: AccountDb, id: string, conversation: string, body: string) =>
  db.runAsync('INSERT INTO message (id, conv_id, body, ts, created_at) VALUES (?, ?, ?, 0, 0)', [
    id,
    conversation,
    encodeBody(body),
  ]);

test('makes the whole schema, and has nothing to do the second time', async () => {
  const db = await openAt();
  await runMigrations(db, deps);
  expect(await versionOf(db)).toBe(MAX_MIGRATION_VERSION);
  expect(await schemaOf(db)).toMatchInlineSnapshot(`
    [
      "trigger group_dissolution_remove_membership",
      "trigger group_membership_clear_dissolution",
      "trigger media_of_deleted_message",
      "trigger message_ad",
      "trigger message_ai",
      "trigger message_au",
      "trigger message_translation_of_deleted",
      "trigger message_translation_of_former_text",
      "trigger peer_card_of_deleted_conversation",
      "trigger set_aside_text_that_arrived",
      "table avatar_display: entity_kind TEXT!#1, entity_id TEXT!#2, avatar_ref TEXT!, file_uri TEXT!",
      "table contact: peer_did TEXT#1, state TEXT!, remark TEXT, nickname TEXT, username TEXT, avatar_ref TEXT, prev_state TEXT, dirty INTEGER!=0, created_at INTEGER!, updated_at INTEGER!, remark_at INTEGER!=0",
      "table conv_pref: session_id TEXT#1, pinned INTEGER!=0, pinned_at INTEGER, muted INTEGER!=0, mute_until INTEGER, read_watermark INTEGER!=0, version INTEGER!=0, updated_at INTEGER!=0, hidden INTEGER!=0, deleted INTEGER!=0, draft_text TEXT, draft_mentions TEXT, draft_reply_to TEXT, draft_updated_at INTEGER",
      "table conversation: id TEXT#1, kind TEXT!, peer_did TEXT, group_id TEXT, title_cache TEXT, last_msg_id TEXT, last_preview TEXT, last_ts INTEGER, unread INTEGER!=0, muted INTEGER!=0, pinned INTEGER!=0, updated_at INTEGER!, last_read_ts INTEGER!=0",
      "table deleted_media: id INTEGER#1, body TEXT, payload TEXT",
      "table deleted_message: name TEXT#1, deleted_at INTEGER!",
      "table early_change: chat TEXT!#1, message_id TEXT!#2, change TEXT!#3, kept_at INTEGER!",
      "table group_member: group_id TEXT#1, member_ref TEXT#2, role TEXT, joined_epoch INTEGER, status TEXT, mute_until INTEGER!=0",
      "table local_group_dissolution: group_id TEXT#1",
      "table message: id TEXT#1, conv_id TEXT!, sender TEXT, from_me INTEGER!=0, type TEXT!='text', body TEXT, status TEXT, key_epoch INTEGER, server_seq INTEGER, ts INTEGER!, created_at INTEGER!, order_l INTEGER, order_c INTEGER, order_dev TEXT, order_seq INTEGER, sent_seq INTEGER, sent_dev TEXT, undecryptable INTEGER!=0, error TEXT, reactions TEXT, payload TEXT, search_text TEXT, sender_sign_pub TEXT, pseudonym TEXT",
      "table message_fts: search_text ",
      "table message_translation: message_id TEXT!#1, tgt_lang TEXT!#2, src_lang TEXT, translation TEXT!, kind TEXT!, created_at INTEGER!",
      "table my_group_ref: group_id TEXT#1, role TEXT, joined_at INTEGER, muted INTEGER=0",
      "table outbox: id TEXT#1, conv_id TEXT, payload BLOB, retry INTEGER=0, next_at INTEGER, created_at INTEGER, sent_seq INTEGER",
      "table peer_card: did TEXT#1, nickname TEXT, username TEXT, avatar_ref TEXT",
      "table pending_inbound: id TEXT#1, peer_did TEXT!, sender_hex TEXT!, device_hex TEXT!, seq INTEGER!, message_type INTEGER!, wire BLOB!, tries INTEGER!=0, first_seen INTEGER!, last_try INTEGER, plaintext BLOB, reason TEXT, gen INTEGER!=-1, blocked_since INTEGER",
      "table ratchet_session: peer_device_id TEXT#1, blob BLOB!, updated_at INTEGER",
      "table receipt_cache: peer_hex TEXT!#1, ack_dev TEXT!#2, kind TEXT!#3, w TEXT!, exclusions TEXT!",
      "table receipt_exclusion: peer_hex TEXT!#1, sender_dev TEXT!#2, ranges TEXT!, open INTEGER!=0",
      "table set_aside_text: id TEXT!#1, conv_id TEXT!#2, sender TEXT!#3, ts INTEGER!, message TEXT!",
      "table sync_cursor: scope TEXT#1, cursor TEXT, updated_at INTEGER",
      "table unsent_change: conv_id TEXT!, message_id TEXT!#1, emoji TEXT!#2, begun_at INTEGER!, changed_at INTEGER!, was_on INTEGER!",
      "index avatar_display_ref",
      "index idx_conv_pref_version",
      "index idx_msg_conv_seq",
      "index idx_msg_conv_ts",
      "index idx_msg_sent",
      "index idx_msg_trans_msg",
      "index idx_pending_peer",
      "index idx_pending_sender",
    ]
  `);

  const transaction = vi.spyOn(db, 'withTransactionAsync');
  await runMigrations(db, deps);
  expect(transaction).not.toHaveBeenCalled();
});

test('finds messages by parts of their words, as they are now', async () => {
  const db = await openAt();
  await runMigrations(db, deps);
  await addConversation(db, 'c');
  for (const id of ['a', 'b']) await addMessage(db, id, 'c', '');
  await db.runAsync("UPDATE message SET search_text = '今天天气很好' WHERE id = 'a'");
  await db.runAsync("UPDATE message SET search_text = 'See you at the airport' WHERE id = 'b'");

  const find = async (text: string) =>
    db.getAllAsync(
      'SELECT id FROM message_fts f JOIN message m ON m.rowid = f.rowid WHERE message_fts MATCH ?',
      [`"${text}"`],
    );
  expect([await find('天天气'), await find('AIRP')]).toEqual([[{ id: 'a' }], [{ id: 'b' }]]);
  await db.runAsync("UPDATE message SET search_text = 'See you' WHERE id = 'b'");
  expect(await find('AIRP')).toEqual([]);

  await db.runAsync("DELETE FROM conversation WHERE id = 'c'");
  expect(await find('天天气')).toEqual([]);
  await db.execAsync("INSERT INTO message_fts (message_fts, rank) VALUES ('integrity-check', 1)");
});

test('indexes a text again only when it changes, also in a database from before', async () => {
  const db = await openAt(20);
  await addConversation(db, 'c');
  await addMessage(db, 'a', 'c', '');
  await runMigrations(db, deps);
  const written = async () =>
    (await db.getFirstAsync<{ n: number }>('SELECT total_changes() AS n'))?.n ?? 0;

  await db.runAsync("UPDATE message SET search_text = 'hello'");
  const before = await written();
  await db.runAsync("UPDATE message SET search_text = 'hello', status = 'read'");
  expect((await written()) - before).toBe(1);
  expect(await db.getAllAsync("SELECT rowid FROM message_fts('ell')")).toHaveLength(1);
});

test('fills the search texts of messages from before there were any', async () => {
  const db = await openAt(7);
  await addConversation(db, 'c');
  await addMessage(db, 'a', 'c', 'hello');
  await addMessage(db, 'b', 'c', '\0framed');
  await runMigrations(db, deps);

  expect(await db.getAllAsync('SELECT search_text FROM message ORDER BY id')).toEqual([
    { search_text: 'HELLO' },
    { search_text: 'FRAMED' },
  ]);
  expect(await db.getAllAsync("SELECT rowid FROM message_fts('RAME')")).toHaveLength(1);
  expect(log).toHaveBeenCalledWith('[db] v8 回填可搜索正文:2 条');
});

test('what was there before there were watermarks has been read', async () => {
  const db = await openAt(5);
  await addConversation(db, 'c');
  await addMessage(db, 'a', 'c', '');
  await db.runAsync('UPDATE message SET ts = 7');
  await runMigrations(db, deps);
  expect(await db.getAllAsync('SELECT last_read_ts FROM conversation')).toEqual([
    { last_read_ts: 7 },
  ]);
});

test('received messages that wait are found by ids that name their sender', async () => {
  const db = await openAt(29);
  await db.execAsync(`
    INSERT INTO pending_inbound (id, peer_did, sender_hex, device_hex, seq, message_type, wire,
      first_seen) VALUES ('dd:1', 'did:zq:aa', 'aa', 'dd', 1, 2, x'00', 0)`);
  await runMigrations(db, deps);
  expect(await db.getAllAsync('SELECT id FROM pending_inbound')).toEqual([{ id: 'aa/dd:1' }]);
});

test('a failed migration leaves the database as the one before it did', async () => {
  const db = await openAt(13);
  await db.execAsync('ALTER TABLE pending_inbound ADD COLUMN reason TEXT');
  const before = await schemaOf(db);
  await expect(runMigrations(db, deps)).rejects.toThrow('duplicate column name');
  expect(await versionOf(db)).toBe(14);
  expect((await schemaOf(db)).length).toBe(before.length);

  await db.execAsync('ALTER TABLE pending_inbound DROP COLUMN reason');
  await runMigrations(db, deps);
  expect(await versionOf(db)).toBe(MAX_MIGRATION_VERSION);
});

test('a database that is stopped before a version is recorded migrates again', async () => {
  const db = await openAt(13);
  const exec = db.execAsync;
  vi.spyOn(db, 'execAsync').mockImplementation((sql) =>
    sql.includes('user_version = 14') ? Promise.reject(new Error('stopped')) : exec(sql),
  );
  await expect(runMigrations(db, deps)).rejects.toThrow('stopped');
  vi.mocked(db.execAsync).mockRestore();
  await runMigrations(db, deps);
  expect(await versionOf(db)).toBe(MAX_MIGRATION_VERSION);
});

test('takes a column that is there already as added', async () => {
  const db = await openAt(17);
  await db.execAsync('ALTER TABLE group_member ADD COLUMN mute_until INTEGER NOT NULL DEFAULT 0');
  await runMigrations(db, deps);
  expect(await versionOf(db)).toBe(MAX_MIGRATION_VERSION);
});

test('leaves a database of a newer app alone, and says so', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const db = await openAt(20);
  await db.execAsync(`PRAGMA user_version = ${MAX_MIGRATION_VERSION + 1};`);
  await runMigrations(db, deps);
  expect(await versionOf(db)).toBe(MAX_MIGRATION_VERSION + 1);
  expect(warn.mock.calls.flat().join()).toContain(`v${MAX_MIGRATION_VERSION} `);
  warn.mockRestore();
});

const HEX = 'aB'.repeat(32);

test('tells private groups from others by their messages', async () => {
  const messages = [
    { what: 'signed by a member key', signer: HEX, kind: 'privacy' },
    { what: 'signed by something else', signer: `${HEX}0`, kind: 'group' },
    { what: 'sent under a member key', fromMe: 1, id: `${HEX}:7`, kind: 'privacy' },
    { what: 'received under a member key', id: `${HEX}:8`, kind: 'group' },
    { what: 'a number that begins with 0', fromMe: 1, id: `${HEX}:07`, kind: 'group' },
    { what: 'sent by a device', fromMe: 1, id: `${HEX.slice(32)}:7`, kind: 'group' },
  ];
  const db = await openAt(18);
  for (const { what, id = what, signer = null, fromMe = 0 } of messages) {
    await addConversation(db, what, 'group', 'g');
    await addMessage(db, id, what, '');
    await db.runAsync('UPDATE message SET sender_sign_pub = ?, from_me = ? WHERE id = ?', [
      signer,
      fromMe,
      id,
    ]);
  }
  await runMigrations(db, deps);
  const found = await db.getAllAsync('SELECT id AS what, kind FROM conversation ORDER BY rowid');
  expect(found).toEqual(messages.map(({ what, kind }) => ({ what, kind })));
});

test('a group is either a membership or dissolved', async () => {
  const db = await openAt(20);
  const groups = async () =>
    db.getAllAsync(`SELECT 'member' AS state FROM my_group_ref
      UNION ALL SELECT 'dissolved' FROM local_group_dissolution`);
  await db.runAsync("INSERT INTO my_group_ref (group_id) VALUES ('g')");
  await db.runAsync("INSERT INTO local_group_dissolution VALUES ('g')");
  expect(await groups()).toEqual([{ state: 'dissolved' }]);
  await db.runAsync("INSERT INTO my_group_ref (group_id) VALUES ('g')");
  expect(await groups()).toEqual([{ state: 'member' }]);
});

test('gives DIDs that were stored as typed their standard spelling, and changes nothing else', async () => {
  const db = await openAt(30);
  const body = 'ab'.repeat(16);
  const add = (did: string, remark: string) =>
    db.runAsync(
      "INSERT INTO contact (peer_did, state, remark, created_at, updated_at) VALUES (?, '', ?, 0, 0)",
      [did, remark],
    );
  await add(` did:zq:${body.toUpperCase()}`, 'typed');
  await add(`did:zq:${'cd'.repeat(16)}`, 'standard');
  await add('CD'.repeat(16), 'the same person, typed');
  await addConversation(db, 'chat');
  await db.runAsync('UPDATE conversation SET peer_did = ?', [`did:pralwen:${body}`]);
  await addMessage(db, 'm', 'chat', 'text');
  const memberKey = body.repeat(2);
  await db.runAsync("INSERT INTO group_member (group_id, member_ref) VALUES ('g', ?)", [memberKey]);

  await runMigrations(db, deps);
  const names = await db.getAllAsync<{ name: string }>(`
    SELECT remark || ' ' || peer_did AS name FROM contact
    UNION ALL SELECT message.id || ' ' || peer_did FROM message JOIN conversation
    UNION ALL SELECT member_ref FROM group_member`);
  expect(names.map(({ name }) => name)).toEqual([
    `typed did:zq:${body}`,
    `standard did:zq:${'cd'.repeat(16)}`,
    `m did:zq:${body}`,
    memberKey,
  ]);
});
