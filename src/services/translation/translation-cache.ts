import { dbWrite, getAccountDb } from '@/state/db/account-db';
import { createTranslationCache } from './create-translation-cache';

export const translationsOf = createTranslationCache({ getAccountDb, dbWrite });
