import { useSyncExternalStore } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import { loadAllPrefs, upsertPref } from '@/services/account/conv-prefs/conv-pref-dao';
import * as sync from '@/services/account/conv-prefs/conv-pref-sync';
import { createConvPrefsStore } from '@/services/account/conv-prefs/conv-prefs-store';
import { applyGroupNotePrefs } from '@/services/account/group-notes';
import { getAccountDb, openAccountDb } from './db/account-db';

export const {
  subscribeConvPrefs,
  loadConvPrefsForDid,
  clearConvPrefsInMemory,
  syncConvPrefs,
  getPref,
  getSnapshot,
  setPinned,
  setMuted,
  setHidden,
  setDeleted,
  reviveConversation,
  advanceReadWatermark,
  setDraft,
  clearDraft,
  isConvMuted,
  isPrefMuted,
  isConvVisible,
  sortSessionsForList,
} = createConvPrefsStore({
  repository: { openAccountDb, getAccountDb, loadAllPrefs, upsertPref },
  sync,
  serverTimeNow,
  applyGroupNotePrefs,
});

export const useConvPref = (sessionId: string) =>
  useSyncExternalStore(subscribeConvPrefs, () => getPref(sessionId));

/**
 * The preferences of all conversations. The keys are the ids that `conversationSessionId` returns.
 */
export const useConvPrefsSnapshot = () => useSyncExternalStore(subscribeConvPrefs, getSnapshot);
