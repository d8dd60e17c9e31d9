import { loadRemarkPdk } from '@/services/account/remark-key';
import * as contacts from '@/state/contacts';
import {
  hydratePrivacyPrefs,
  privacyPrefsLoadedFor,
  privacyPrefsOf,
  refreshPrivacyPrefs,
} from '@/state/privacy-prefs';
import { pullBlocks, pullContacts } from './contact-service';
import { createContactsSync } from './create-contacts-sync';

export const {
  restoreContactsFromStore,
  refreshAfterContactChange,
  refreshContactsFromStore,
  refreshBeforeRefusal,
  loadWhoMayWrite,
} = createContactsSync({
  ...{ ...contacts, pullContacts, pullBlocks, loadRemarkPdk },
  ...{ hydratePrivacyPrefs, refreshPrivacyPrefs, privacyPrefsLoadedFor, privacyPrefsOf },
});
