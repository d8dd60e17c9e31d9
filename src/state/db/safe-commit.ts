import type { AccountDb } from './create-account-db';

type DbWrite = <T>(task: () => Promise<T>, queueKey?: string) => Promise<T>;

/**
 * What the task commits, and all before it, outlasts even a sudden loss of power. For what can't be
 * fetched again: cursors and session keys, which lie elsewhere, are on the disk at once. Only the
 * next task of the queue waits until the faster mode is back, and not the caller, who has a text to show.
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
