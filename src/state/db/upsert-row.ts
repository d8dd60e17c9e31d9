import type { SqlValue } from '@/platform/database/database.types';
import type { AccountDb } from './create-account-db';

interface Conflict {
  /** The column that names the row. */
  key: string;
  /** Columns that keep their values if the row exists already. */
  kept?: readonly string[];
  /** An existing row is only changed if this holds. The new values are in `excluded`. */
  where?: string;
}

/** Adds a row, or changes the one that has its key. Returns whether anything was written. */
export async function upsertRow(
  db: AccountDb,
  table: string,
  row: Readonly<Record<string, SqlValue>>,
  { key, kept = [], where = 'TRUE' }: Conflict,
): Promise<boolean> {
  const columns = Object.keys(row);
  const changing = columns.filter((column) => column !== key && !kept.includes(column));
  const { changes } = await db.runAsync(
    `INSERT INTO ${table} (${columns.join(', ')})
     VALUES (${columns.map(() => '?').join(', ')})
     ON CONFLICT (${key}) DO UPDATE SET
       ${changing.map((column) => `${column} = excluded.${column}`).join(', ')}
     WHERE ${where}`,
    Object.values(row),
  );
  return changes > 0;
}
