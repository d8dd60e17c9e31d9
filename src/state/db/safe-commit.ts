import type { AccountDb } from './create-account-db';

/**
 * What the task commits, and all before it, outlasts even a sudden loss of power. For what can't be
 * fetched again: cursors and session keys, which lie elsewhere, are on the disk at once.
 */
export async function withSafeCommit(db: AccountDb, task: () => Promise<void>): Promise<void> {
  await db.execAsync('PRAGMA synchronous=FULL');
  try {
    await task();
  } finally {
    await db.execAsync('PRAGMA synchronous=NORMAL');
  }
}
