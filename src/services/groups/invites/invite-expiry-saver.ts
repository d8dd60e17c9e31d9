import { getGk } from '@/services/groups/privacy/privacy-gk';
import * as links from '@/services/groups/privacy/privacy-invite-store';
import * as normal from '@/services/groups/requests/group-invite-requests';
import * as privacy from '@/services/groups/requests/privacy-invite-requests';
import { requireSession } from '@/services/store/signed-request';
import * as shown from '@/state/group-invites';
import { createInviteExpirySaver } from './create-invite-expiry-saver';

export const { refreshGroupInviteExpiry, saveGroupInviteExpiry, waitForGroupInviteExpiry } =
  createInviteExpirySaver({ normal, privacy, getGk, links, shown, requireSession });
