import { restoreContactsFromStore } from '@/services/contacts/contacts-sync';
import { hydrateMyProfileFromServer } from '@/state/my-profile';
import { hydratePrivacyPrefs } from '@/state/privacy-prefs';
import { createSocialRestore } from './create-social-restore';

export { restoreContactsFromStore };

export const { restoreSocialFromStore } = createSocialRestore({
  restoreContactsFromStore,
  hydrateMyProfileFromServer,
  hydratePrivacyPrefs,
});
