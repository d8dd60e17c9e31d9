import { serverTimeNow } from '@/core/server-clock';
import { notifyPrefCommitted } from '@/services/account/pref-notice';
import { getAccountDb } from '@/state/db/account-db';
import * as dao from './conv-pref-dao';
import * as requests from './conv-pref-requests';
import { createPrefSync } from './create-conv-pref-sync';

export const { pullConvPrefs, pushConvPref, flushPendingPush, clearPrefSyncState } = createPrefSync(
  {
    ...requests,
    repository: { ...dao, getAccountDb },
    serverTimeNow,
    notifyMuteCommitted: notifyPrefCommitted,
  },
);
