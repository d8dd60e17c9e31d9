import type { AccountDb } from './create-account-db';

type DbWrite = <T>(task: () => Promise<T>, queueKey?: string) => Promise<T>;

/**
 * Runs a task whose commit must survive even a sudden loss of power. Received messages need this:
 * the device has noted elsewhere that they were fetched, and has deleted the keys that decrypt
 * them. Only the next task of the queue waits until the faster mode is back; the caller doesn't.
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
