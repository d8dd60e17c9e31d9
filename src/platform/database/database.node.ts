import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import SqliteFile from 'better-sqlite3-multiple-ciphers';
import { CodedError } from '@/lib/errors';
import { nodeFolder } from '@/platform/storage/node-folder';
import { toBound } from './bind';
import {
  DATABASE_CLOSED,
  type Database,
  type OpenDatabase,
  type RemoveDatabase,
  type SqlValue,
} from './database.types';
import { inTransaction } from './transaction';
import { SQLCIPHER_FORMAT, unlockWith } from './unlock';

const MAX_STATEMENTS = 200;

const pathOf = (fileName: string) => join(nodeFolder('databases'), fileName);

export const openDatabase: OpenDatabase = async (fileName, key) => {
  const file = new SqliteFile(pathOf(fileName));
  try {
    // This package turns foreign keys on by default. Phones and browsers don't.
    file.exec(`${SQLCIPHER_FORMAT}${unlockWith(key)} PRAGMA foreign_keys=OFF;`);
  } catch (error) {
    file.close();
    throw error;
  }

  function opened() {
    if (!file.open) throw new CodedError(DATABASE_CLOSED);
    return file;
  }

  const statements = new Map<string, SqliteFile.Statement>();

  /** Statements are kept, as preparing one takes longer than running it. */
  function prepared<Row>(sql: string): SqliteFile.Statement<unknown[], Row> {
    const connection = opened();
    const statement = statements.get(sql) ?? connection.prepare(sql);
    if (statements.size < MAX_STATEMENTS) statements.set(sql, statement);
    return statement as SqliteFile.Statement<unknown[], Row>;
  }

  const database: Database = {
    execAsync: async (sql) => void opened().exec(sql),
    runAsync: async (sql, params = []) => ({
      changes: prepared(sql).run(params.map(toBound)).changes,
    }),
    getAllAsync: async <Row>(sql: string, params: SqlValue[] = []) =>
      prepared<Row>(sql).all(params.map(toBound)),
    getFirstAsync: async <Row>(sql: string, params: SqlValue[] = []) =>
      prepared<Row>(sql).get(params.map(toBound)) ?? null,
    withTransactionAsync: (task) => inTransaction(database, task),
    closeAsync: async () => void file.close(),
  };
  return database;
};

export const removeDatabase: RemoveDatabase = async (fileName) => {
  await rm(pathOf(fileName));
  // A killed process leaves these two files behind.
  for (const suffix of ['-wal', '-shm']) await rm(pathOf(fileName + suffix), { force: true });
};
