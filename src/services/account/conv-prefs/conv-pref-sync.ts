import { serverTimeNow } from '@/core/server-time';
import { getAccountDb } from '@/state/db/account-db';
import * as dao from './conv-pref-dao';
import * as requests from './conv-pref-requests';
import { createPrefSync } from './create-conv-pref-sync';
import { notifyPrefCommitted } from './pref-notice';

export const { pullConvPrefs, pushConvPref, flushPendingPush, clearPrefSyncState } = createPrefSync(
  {
    ...requests,
    // Looked up when called: the database belongs to a load cycle.
    repository: { ...dao, getAccountDb: () => getAccountDb() },
    serverTimeNow,
    notifyMuteCommitted: notifyPrefCommitted,
  },
);
