import { dbWrite, getAccountDb } from '@/state/db/account-db';
import { createTranslationCache } from './create-translation-cache';

// `account-db` is part of an import cycle, so its functions can't be used yet while this file
// loads.
export const translationsOf = createTranslationCache({
  getAccountDb: () => getAccountDb(),
  dbWrite: (task) => dbWrite(task),
});
