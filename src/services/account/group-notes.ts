import { serverTimeNow } from '@/core/server-clock';
import { secureGet, secureRemove, secureSet } from '@/state/persist';
import { getConvPref, putConvPref } from './conv-prefs/conv-pref-requests';
import { createGroupDescriptionRemote } from './create-group-description-remote';
import { createGroupNotes } from './create-group-notes';
import { notifyPrefCommitted } from './pref-notice';
import { loadRemarkPdk } from './remark-key';

export { GROUP_NOTE_MAX } from './create-group-notes';

export const {
  getGroupNote,
  hydrateGroupNote,
  setGroupNote,
  clearGroupNote,
  applyGroupNotePrefs,
  resumePendingGroupNotes,
  subscribeGroupNotes,
  clearGroupNotesInMemory,
} = createGroupNotes({
  secureGet,
  secureSet,
  secureRemove,
  remote: createGroupDescriptionRemote({
    getConvPref,
    putConvPref,
    loadRemarkPdk,
    serverTimeNow,
    notifyPrefCommitted,
  }),
});
