import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import SqliteFile from 'better-sqlite3-multiple-ciphers';
import { openDatabase, removeDatabase } from '@/platform/database';
import { compare } from './measure.ts';

const KEY = '5a'.repeat(32);
const SETUP = `
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  CREATE TABLE message (id INTEGER PRIMARY KEY, body TEXT);
  CREATE VIRTUAL TABLE message_fts USING fts5(body, content = '', tokenize = 'trigram');`;
const INSERT = 'INSERT INTO message (body) VALUES (?)';
const INDEX = 'INSERT INTO message_fts (body) VALUES (?)';
const SEARCH = 'SELECT rowid FROM message_fts WHERE message_fts MATCH ? LIMIT 50';

const ours = await openDatabase('bench.db', KEY);
await ours.execAsync(SETUP);

const folder = await mkdtemp(join(tmpdir(), 'bench-'));
const driver = new SqliteFile(join(folder, 'bench.db'));
driver.exec(`PRAGMA cipher = 'sqlcipher'; PRAGMA legacy = 4; PRAGMA key = "x'${KEY}'"; ${SETUP}`);
const insert = driver.prepare(INSERT);
const index = driver.prepare(INDEX);
const search = driver.prepare(SEARCH);

const bodies = Array.from(
  { length: 100 },
  (_, n) => `message n${n} about the airport and its birds`,
);

await compare('100 messages with their index, in one transaction', {
  rounds: 100,
  work: () =>
    ours.withTransactionAsync(async () => {
      for (const body of bodies) {
        await ours.runAsync(INSERT, [body]);
        await ours.runAsync(INDEX, [body]);
      }
    }),
  yardstick: driver.transaction(() => {
    for (const body of bodies) {
      insert.run(body);
      index.run(body);
    }
  }),
});

await compare('full-text search in 10,000 messages', {
  rounds: 200,
  work: () => ours.getAllAsync(SEARCH, ['"airport"']),
  yardstick: () => search.all('"airport"'),
});

await ours.closeAsync();
await removeDatabase('bench.db');
driver.close();
await rm(folder, { recursive: true });
