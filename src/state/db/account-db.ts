import { timedHydrate } from '@/diagnostics/cold-start';
import { didHex } from '@/lib/did';
import { openDatabase, removeDatabase } from '@/platform/database';
import { searchableText } from '@/services/chat/codecs/searchable-text';
import { vitalSecrets } from '@/state/persist';
import { createAccountDb } from './create-account-db';
import { runMigrations } from './run-migrations';

export { boostDbKey, isDbKeyBoosted, unboostDbKey } from './db-boost';

export const {
  openAccountDb,
  getAccountDb,
  accountDbDidHex,
  dbWrite,
  closeAccountDb,
  withOtherAccountDb,
  hasAccountDb,
  deleteAccountDb,
} = createAccountDb({
  driver: { open: openDatabase, remove: removeDatabase },
  keyStore: vitalSecrets,
  migrate: (db) => runMigrations(db, { searchableText }),
  accountId: didHex,
  timed: timedHydrate,
});
