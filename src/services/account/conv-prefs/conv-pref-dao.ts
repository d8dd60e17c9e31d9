import { dbWrite } from '@/state/db/account-db';
import { createConvPrefDao } from './create-conv-pref-dao';

export const { loadAllPrefs, upsertPref, readCursor, writeCursor } = createConvPrefDao(dbWrite);
