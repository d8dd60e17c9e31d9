import type { Database } from './database.types';

export async function inTransaction(
  database: Pick<Database, 'execAsync'>,
  task: () => Promise<void>,
) {
  await database.execAsync('BEGIN');
  try {
    await task();
    await database.execAsync('COMMIT');
  } catch (error) {
    // After some errors SQLite has already rolled back, so this statement fails too. The caller
    // must get the first error.
    await database.execAsync('ROLLBACK').catch(() => undefined);
    throw error;
  }
}
