import { mkdtempSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import SqliteFile from 'better-sqlite3-multiple-ciphers';
import { toBound } from './bind';
import type { Database, OpenDatabase, RemoveDatabase, SqlValue } from './database.types';
import { inTransaction } from './transaction';
import { SQLCIPHER_FORMAT, unlockWith } from './unlock';

/** Each process has its own folder, gone when the process ends. */
export const databaseFolder = mkdtempSync(join(tmpdir(), 'databases-'));
process.once('exit', () => rmSync(databaseFolder, { recursive: true, force: true }));

export const openDatabase: OpenDatabase = async (fileName, key) => {
  const file = new SqliteFile(join(databaseFolder, fileName));
  try {
    file.exec(SQLCIPHER_FORMAT + unlockWith(key));
  } catch (error) {
    file.close();
    throw error;
  }

  const database: Database = {
    execAsync: async (sql) => void file.exec(sql),
    runAsync: async (sql, params = []) => ({
      changes: file.prepare(sql).run(params.map(toBound)).changes,
    }),
    getAllAsync: async <Row>(sql: string, params: SqlValue[] = []) =>
      file.prepare<unknown[], Row>(sql).all(params.map(toBound)),
    getFirstAsync: async <Row>(sql: string, params: SqlValue[] = []) =>
      file.prepare<unknown[], Row>(sql).get(params.map(toBound)) ?? null,
    withTransactionAsync: (task) => inTransaction(database, task),
    closeAsync: async () => void file.close(),
  };
  return database;
};

export const removeDatabase: RemoveDatabase = (fileName) => rm(join(databaseFolder, fileName));
