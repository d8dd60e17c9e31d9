import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import SqliteFile from 'better-sqlite3-multiple-ciphers';
import { nodeFolder } from '@/platform/node-folder';
import { toBound } from './bind';
import type { Database, OpenDatabase, RemoveDatabase, SqlValue } from './database.types';
import { inTransaction } from './transaction';
import { SQLCIPHER_FORMAT, unlockWith } from './unlock';

const pathOf = (fileName: string) => join(nodeFolder('databases'), fileName);

export const openDatabase: OpenDatabase = async (fileName, key) => {
  const file = new SqliteFile(pathOf(fileName));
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

export const removeDatabase: RemoveDatabase = async (fileName) => {
  await rm(pathOf(fileName));
  // A process that was killed leaves these.
  for (const suffix of ['-wal', '-shm']) await rm(pathOf(fileName + suffix), { force: true });
};
