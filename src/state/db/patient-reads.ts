import { readPatiently } from '@/lib/read-patiently';
import type { Database } from '@/platform/database';

/**
 * Repeats failed reads of the database, except within a transaction: SQLite may have rolled it back
 * after the failure, and later writes would be saved without the earlier ones.
 */
export function withPatientReads(db: Database): Database {
  let transactions = 0;
  const read = <T>(query: () => Promise<T>) => (transactions > 0 ? query() : readPatiently(query));
  return {
    ...db,
    getAllAsync: (sql, params) => read(() => db.getAllAsync(sql, params)),
    getFirstAsync: (sql, params) => read(() => db.getFirstAsync(sql, params)),
    async withTransactionAsync(task) {
      transactions += 1;
      try {
        await db.withTransactionAsync(task);
      } finally {
        transactions -= 1;
      }
    },
  };
}
