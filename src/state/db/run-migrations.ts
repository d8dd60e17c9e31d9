import type { AccountDb } from './create-account-db';
import {
  indexChangedTextsOnly,
  MAX_MIGRATION_VERSION,
  MIGRATIONS,
  type MigrationDeps,
} from './migrations';

/**
 * Brings the database to the newest version. If a migration fails, the database stays at the
 * version before it.
 */
export async function runMigrations(db: AccountDb, deps: MigrationDeps): Promise<void> {
  const row = await db.getFirstAsync<{ user_version: number }>('PRAGMA user_version;');
  const current = row?.user_version ?? 0;
  if (current > MAX_MIGRATION_VERSION) {
    console.warn(
      `[db] 库的 user_version=${current} 高于本包已知最高迁移 v${MAX_MIGRATION_VERSION} —— 该库被另一条分支或更新的包迁移过。本包的迁移全部跳过,可能有表缺失。新开迁移时版本号要大于最大值。`,
    );
    return;
  }

  for (const { version, sql, run } of MIGRATIONS.filter(({ version }) => version > current)) {
    await db.withTransactionAsync(async () => {
      if (sql) await db.execAsync(sql);
      await run?.(db, deps);
      // The version is set in the same transaction. Otherwise a migration could be applied but not
      // recorded, and would fail when it runs again.
      await db.execAsync(`PRAGMA user_version = ${version};`);
    });
  }
  await indexChangedTextsOnly(db);
}
