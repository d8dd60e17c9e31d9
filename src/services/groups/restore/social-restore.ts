import { restoreContactsFromStore } from '@/services/contacts/contacts-sync';
import { loadDeviceSession } from '@/services/e2ee/device-session';
import { refreshGroupState } from '@/services/groups/normal/normal-group-service';
import * as privacy from '@/services/groups/privacy/privacy-group-service';
import { relayService } from '@/services/relay/relay-service';
import * as chats from '@/state/chats';
import { groupsStore } from '@/state/groups';
import { hydrateMyProfileFromServer } from '@/state/my-profile';
import { hydratePrivacyPrefs } from '@/state/privacy-prefs';
import { createSocialRestore } from './create-social-restore';

export const { restoreSocialFromStore, syncGroupsFromIndex, retryRestore } = createSocialRestore({
  groups: groupsStore,
  chats,
  relay: relayService,
  privacy,
  refreshGroupState,
  loadDeviceSession,
  restoreContactsFromStore,
  hydrateMyProfileFromServer,
  hydratePrivacyPrefs,
});
