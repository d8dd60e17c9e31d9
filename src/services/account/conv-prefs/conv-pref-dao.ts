import { dbWrite } from '@/state/db/account-db';
import { createConvPrefDao } from './create-conv-pref-dao';

// `dbWrite` is looked up only when it is used, because its module is part of an import cycle.
export const { loadAllPrefs, upsertPref, readCursor, writeCursor } = createConvPrefDao((task) =>
  dbWrite(task),
);
