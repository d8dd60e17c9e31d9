import { dbWrite, getAccountDb } from '@/state/db/account-db';
import { createTranslationCache } from './create-translation-cache';

// The database is part of an import cycle, so it can only be used when called.
export const translationsOf = createTranslationCache({
  getAccountDb: () => getAccountDb(),
  dbWrite: (task) => dbWrite(task),
});
