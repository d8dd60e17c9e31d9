import { dbWrite, getAccountDb } from '@/state/db/account-db';
import { createTranslationCache } from './create-translation-cache';

// Looked up when called: the database belongs to a load cycle.
export const translationsOf = createTranslationCache({
  getAccountDb: () => getAccountDb(),
  dbWrite: (task) => dbWrite(task),
});
