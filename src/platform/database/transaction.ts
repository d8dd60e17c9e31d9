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
    // SQLite has already rolled back by itself after some errors; the first error is the one to report.
    await database.execAsync('ROLLBACK').catch(() => undefined);
    throw error;
  }
}
