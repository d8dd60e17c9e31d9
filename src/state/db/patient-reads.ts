import { readPatiently } from '@/lib/read-patiently';
import type { Database } from '@/platform/database';

/**
 * The connection, with reads that are tried again. Not within a transaction: SQLite may have rolled it
 * back with the failure, and what follows would be written without its beginning.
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
