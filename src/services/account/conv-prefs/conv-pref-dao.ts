import { dbWrite } from '@/state/db/account-db';
import { createConvPrefDao } from './create-conv-pref-dao';

// Looked up when called: the database belongs to a load cycle.
export const { loadAllPrefs, upsertPref, readCursor, writeCursor } = createConvPrefDao((task) =>
  dbWrite(task),
);
