import { secretStore } from '@/services/groups/secret-store';
import {
  createPrivacyInviteLinks,
  createPrivacyInviteVersionCleanup,
} from './create-privacy-invite-store';

export const {
  capturePrivacyInviteLinkWrite,
  readPrivacyInviteLink,
  savePrivacyInviteLink,
  clearPrivacyInviteLink,
} = createPrivacyInviteLinks(secretStore);

export const clearPrivacyInviteVer = createPrivacyInviteVersionCleanup(secretStore.remove);
