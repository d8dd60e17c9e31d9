import type { AccountDb } from './create-account-db';

type DbWrite = <T>(task: () => Promise<T>, queueKey?: string) => Promise<T>;

/**
 * Runs a task in the database's slower mode, in which changes survive even a sudden loss of power.
 * Received messages need this: once they are written, the device notes elsewhere that they were
 * fetched, and deletes the keys that decrypt them. The caller doesn't wait for the return to the
 * faster mode.
 */
export const writeSafely = <T>(
  dbWrite: DbWrite,
  db: AccountDb,
  task: () => Promise<T>,
  queueKey?: string,
): Promise<T> =>
  new Promise((resolve, reject) => {
    dbWrite(async () => {
      await db.execAsync('PRAGMA synchronous=FULL');
      await task().then(resolve, reject);
      await db.execAsync('PRAGMA synchronous=NORMAL');
    }, queueKey).catch(reject);
  });
