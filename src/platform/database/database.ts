import { deleteDatabaseAsync, openDatabaseAsync } from 'expo-sqlite';
import type { Database, OpenDatabase, RemoveDatabase, SqlValue } from './database.types';
import { inTransaction } from './transaction';
import { unlockWith } from './unlock';

export const openDatabase: OpenDatabase = async (fileName, key) => {
  const connection = await openDatabaseAsync(fileName, {
    finalizeUnusedStatementsBeforeClosing: false,
    // The database's key is set after each opening. On a shared connection, that could happen in
    // the middle of a transaction.
    useNewConnection: true,
  });
  try {
    await connection.execAsync(unlockWith(key));
  } catch (error) {
    await connection.closeAsync();
    throw error;
  }

  const database: Database = {
    execAsync: (sql) => connection.execAsync(sql),
    runAsync: (sql, params = []) => connection.runAsync(sql, params),
    getAllAsync: <Row>(sql: string, params: SqlValue[] = []) =>
      connection.getAllAsync<Row>(sql, params),
    getFirstAsync: <Row>(sql: string, params: SqlValue[] = []) =>
      connection.getFirstAsync<Row>(sql, params),
    withTransactionAsync: (task) => inTransaction(database, task),
    closeAsync: () => connection.closeAsync(),
  };
  return database;
};

export const removeDatabase: RemoveDatabase = async (fileName) => {
  await deleteDatabaseAsync(fileName);
  // If the app was killed while it used the database, these two files are left and have to be
  // deleted separately.
  for (const suffix of ['-wal', '-shm'])
    await deleteDatabaseAsync(fileName + suffix).catch(() => undefined);
};
