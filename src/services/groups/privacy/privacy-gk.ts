import { secretStore } from '@/services/groups/secret-store';
import { createPrivacyGk } from './create-privacy-gk';
import { clearPrivacyInviteLink } from './privacy-invite-store';

export { pseudonymFromSignPubHex } from './create-privacy-gk';

export const {
  putGk,
  getGk,
  readGkState,
  clearGk,
  putGroupOwnerAnon,
  getGroupOwnerAnon,
  matchesPrivacyAdmission,
  privacyLeaves,
  subscribePrivacySignPub,
  getMySignPubHex,
  hydrateMySignPub,
  clearMySignPub,
} = createPrivacyGk({ store: secretStore, clearPrivacyInviteLink });
