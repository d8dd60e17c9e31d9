import * as groups from '@/services/groups/normal/normal-group-service';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import * as links from '@/services/groups/privacy/privacy-invite-store';
import * as normal from '@/services/groups/requests/group-invite-requests';
import { getGroup } from '@/services/groups/requests/group-requests';
import { getPrivacyGroup } from '@/services/groups/requests/privacy-group-requests';
import * as privacy from '@/services/groups/requests/privacy-invite-requests';
import { requireSession } from '@/services/store/signed-request';
import * as shown from '@/state/group-invites';
import { createGroupInviteLoader } from './create-group-invite-loader';
import { waitForGroupInviteExpiry } from './invite-expiry-saver';

export const { loadGroupInvite, regenerateGroupInvite, endPrivateLink } = createGroupInviteLoader({
  groups,
  normal,
  privacy,
  getGroup,
  getPrivacyGroup,
  getGk,
  links,
  shown,
  waitForGroupInviteExpiry,
  requireSession,
});
