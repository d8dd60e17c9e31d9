import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { dirname } from 'node:path';
import SqliteFile from 'better-sqlite3-multiple-ciphers';

/** The parts of a record's key. They must not contain spaces. */
type Key = readonly string[];

export interface Page<T> {
  /** The records, sorted by key. */
  items: T[];
  /**
   * The key of the last record, without the parts that were passed as `start`. Pass it as `after`
   * to get the next page.
   */
  last?: string | undefined;
  isEnd: boolean;
}

/** Records of one kind. Values are stored as JSON, and bytes as they are. */
export interface Table<T> {
  get(...key: Key): T | undefined;
  set(key: Key, value: T): void;
  /** Returns whether the record existed. */
  delete(...key: Key): boolean;
  /** Returns all records whose keys begin with these parts. */
  list(...start: Key): T[];
  /**
   * Returns at most `limit` of the records whose keys begin with these parts, and never more than
   * 500.
   */
  page(start: Key, options: { after?: string | undefined; limit: number }): Page<T>;
}

export type Records = ReturnType<typeof openRecords>;

/** Opens a store of sorted records, in one SQLite file or, if none is given, in memory. */
export function openRecords(file?: string) {
  const database = file ? openFile(file) : prepared(new SqliteFile(':memory:'));
  const select = database.prepare('SELECT value FROM records WHERE key = ?').pluck();
  const range = database.prepare<[string, string, number], { key: string; value: unknown }>(
    // The "+" keeps SQLite from planning the query anew for each value.
    'SELECT key, value FROM records WHERE key > +? AND key < +? ORDER BY key LIMIT +?',
  );
  const replace = database.prepare('REPLACE INTO records VALUES (?, ?)');
  const remove = database.prepare('DELETE FROM records WHERE key = ?');
  const inTransaction = database.transaction((work: () => unknown) => work());

  function table<T>(name: string): Table<T> {
    const keyOf = (parts: Key) => [name, ...parts].join(' ');
    const toValue = (stored: unknown) =>
      (typeof stored === 'string' ? JSON.parse(stored) : stored) as T;

    function rowsUnder(start: Key, after: string, limit: number) {
      const prefix = `${keyOf(start)} `;
      // The parts of a key are separated by spaces. "!" is the next character after a space, so the
      // range ends after the last key with that prefix.
      const rows = range.all(prefix + after, `${keyOf(start)}!`, limit);
      return rows.map(({ key, value }) => ({
        rest: key.slice(prefix.length),
        value: toValue(value),
      }));
    }

    return {
      get: (...key) => toValue(select.get(keyOf(key))),
      set: (key, value) =>
        void replace.run(keyOf(key), value instanceof Uint8Array ? value : JSON.stringify(value)),
      delete: (...key) => remove.run(keyOf(key)).changes > 0,
      list: (...start) => rowsUnder(start, '', -1).map(({ value }) => value),
      page(start, { after = '', limit }) {
        const most = Math.min(Math.max(limit, 1), 500);
        const rows = rowsUnder(start, after, most + 1);
        const found = rows.slice(0, most);
        return {
          items: found.map(({ value }) => value),
          last: found.at(-1)?.rest,
          isEnd: rows.length <= most,
        };
      },
    };
  }

  return {
    table,
    /** Runs the work in a transaction: if it throws, nothing is changed. */
    atomic: <T>(work: () => T): T => inTransaction(work) as T,
    close: () => void database.close(),
  };
}

function openFile(file: string) {
  mkdirSync(dirname(file), { recursive: true });
  try {
    return prepared(new SqliteFile(file));
  } catch (error) {
    const { code = '' } = error as { code?: string };
    if (!/^SQLITE_(CORRUPT|NOTADB)/.test(code)) throw error;
    const aside = `${file}.damaged-${new Date().toISOString().replaceAll(':', '-')}`;
    for (const suffix of ['', '-wal', '-shm']) {
      if (existsSync(file + suffix)) renameSync(file + suffix, aside + suffix);
    }
    console.warn(`${file} is damaged. It now lies in ${aside}, and a new one was begun.`);
    return prepared(new SqliteFile(file));
  }
}

function prepared(database: SqliteFile.Database): SqliteFile.Database {
  try {
    database.pragma('journal_mode = WAL');
    database.pragma('synchronous = NORMAL');
    if (database.pragma('quick_check(1)', { simple: true }) !== 'ok') {
      throw Object.assign(new Error('the file is damaged'), { code: 'SQLITE_CORRUPT' });
    }
    database.exec('CREATE TABLE IF NOT EXISTS records (key TEXT PRIMARY KEY, value)');
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}
