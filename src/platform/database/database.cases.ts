import {
  DATABASE_CLOSED,
  type Database,
  type OpenDatabase,
  type RemoveDatabase,
} from './database.types';

export interface Driver {
  openDatabase: OpenDatabase;
  removeDatabase: RemoveDatabase;
}

interface Case {
  run(driver: Driver): Promise<unknown>;
  expected: unknown;
}

const KEY = 'a1b2c3d4'.repeat(8);
const OTHER_KEY = '00'.repeat(32);

export async function open({ openDatabase }: Driver, fileName: string, key = KEY) {
  const database = await openDatabase(fileName, key);
  await database.execAsync('PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL;');
  return database;
}

export const SECRET = 'a sentence that nobody else may read';

/**
 * Stores a secret and returns how many secrets there are. The file stays open, as if the app had
 * been killed.
 */
export async function addSecret(driver: Driver) {
  const database = await open(driver, 'secret.db');
  await database.execAsync('CREATE TABLE IF NOT EXISTS t (secret TEXT)');
  await database.runAsync('INSERT INTO t VALUES (?)', [SECRET]);
  return (await database.getAllAsync('SELECT secret FROM t')).length;
}

const failure = (task: Promise<unknown>) =>
  task.then(
    () => 'no failure',
    (error: Error) => error.message,
  );
const numbers = async (database: Database) =>
  (await database.getAllAsync<{ n: number }>('SELECT n FROM t')).map(({ n }) => n);

export const cases: Record<string, Case> = {
  'keeps rows and schema version under the key, refuses another key': {
    async run(driver) {
      const first = await open(driver, 'kept.db');
      await first.execAsync('CREATE TABLE t (n INTEGER); PRAGMA user_version = 20;');
      const { changes } = await first.runAsync('INSERT INTO t VALUES (?), (?)', [1, 2]);
      await first.closeAsync();

      const wrongKey = await failure(open(driver, 'kept.db', OTHER_KEY));
      const again = await open(driver, 'kept.db');
      const version = await again.getFirstAsync('PRAGMA user_version;');
      const rows = await numbers(again);
      await again.closeAsync();
      return { changes, wrongKey, version, rows };
    },
    expected: {
      changes: 2,
      wrongKey: 'file is not a database',
      version: { user_version: 20 },
      rows: [1, 2],
    },
  },

  'binds and returns every kind of value': {
    async run(driver) {
      const database = await open(driver, 'values.db');
      const row = await database.getFirstAsync<{ blob: Uint8Array }>(
        `SELECT *, typeof(small) AS smallType, typeof(time) AS timeType
         FROM (SELECT ? AS small, ? AS time, ? AS part, ? AS text, ? AS empty, ? AS blob)`,
        [7, 1767225600000, 0.5, '今天 🙂', null, new Uint8Array([0, 255])],
      );
      const none = await database.getFirstAsync('SELECT 1 WHERE 0');
      await database.closeAsync();
      return { ...row, blob: row && [...row.blob], none };
    },
    expected: {
      small: 7,
      smallType: 'integer',
      time: 1767225600000,
      timeType: 'integer',
      part: 0.5,
      text: '今天 🙂',
      empty: null,
      blob: [0, 255],
      none: null,
    },
  },

  'commits a transaction that succeeds and rolls back one that fails': {
    async run(driver) {
      const database = await open(driver, 'transaction.db');
      await database.execAsync('CREATE TABLE t (n INTEGER PRIMARY KEY)');
      const insert = async (n: number) =>
        void (await database.runAsync('INSERT INTO t VALUES (?)', [n]));
      await database.withTransactionAsync(() => insert(1));
      const failed = await failure(
        database.withTransactionAsync(() => insert(2).then(() => insert(1))),
      );
      const ended = await failure(
        database.withTransactionAsync(async () => {
          await insert(3);
          await database.execAsync('ROLLBACK');
          throw new Error('first error');
        }),
      );
      const rows = await numbers(database);
      await database.closeAsync();
      return { failed, ended, rows };
    },
    expected: { failed: 'UNIQUE constraint failed: t.n', ended: 'first error', rows: [1] },
  },

  'tells by a code that it was closed': {
    async run(driver) {
      const database = await open(driver, 'closed.db');
      await database.getAllAsync('SELECT 1');
      await database.closeAsync();
      const again = [database.getAllAsync('SELECT 1'), database.execAsync('SELECT 1')];
      const outcomes = await Promise.allSettled(again);
      return outcomes.map((outcome) => 'reason' in outcome && outcome.reason.code);
    },
    expected: [DATABASE_CLOSED, DATABASE_CLOSED],
  },

  'finds parts of words in any script': {
    async run(driver) {
      const database = await open(driver, 'search.db');
      await database.execAsync(`
        CREATE TABLE message (id TEXT PRIMARY KEY, search_text TEXT);
        CREATE VIRTUAL TABLE message_fts USING fts5(search_text, content='message', content_rowid='rowid', tokenize='trigram');
        CREATE TRIGGER message_ai AFTER INSERT ON message BEGIN
          INSERT INTO message_fts(rowid, search_text) VALUES (new.rowid, new.search_text);
        END;
        INSERT INTO message VALUES ('a', '今天天气很好'), ('b', 'See you at the airport');`);
      const find = (text: string) =>
        database.getAllAsync(
          'SELECT id FROM message_fts f JOIN message m ON m.rowid = f.rowid WHERE message_fts MATCH ?',
          [`"${text}"`],
        );
      const found = [await find('天天气'), await find('AIRP'), await find('train')];
      await database.closeAsync();
      return found;
    },
    expected: [[{ id: 'a' }], [{ id: 'b' }], []],
  },

  'opens one file twice, also while a transaction writes to it': {
    async run(driver) {
      const first = await open(driver, 'shared.db');
      await first.execAsync('CREATE TABLE t (n INTEGER)');
      await first.withTransactionAsync(async () => {
        await first.runAsync('INSERT INTO t VALUES (?)', [1]);
        const second = await driver.openDatabase('shared.db', KEY);
        await first.runAsync('INSERT INTO t VALUES (?)', [2]);
        await second.closeAsync();
      });
      await first.closeAsync();
      const again = await open(driver, 'shared.db');
      const rows = await numbers(again);
      await again.closeAsync();
      return rows;
    },
    expected: [1, 2],
  },

  'removes a file, after which its name takes a new key': {
    async run(driver) {
      const old = await open(driver, 'removed.db');
      await old.execAsync('CREATE TABLE t (n INTEGER)');
      await old.closeAsync();
      await driver.removeDatabase('removed.db');
      const missing = (await failure(driver.removeDatabase('removed.db'))) !== 'no failure';
      const fresh = await open(driver, 'removed.db', OTHER_KEY);
      const tables = await fresh.getAllAsync('SELECT name FROM sqlite_master');
      await fresh.closeAsync();
      return { missing, tables };
    },
    expected: { missing: true, tables: [] },
  },
};
