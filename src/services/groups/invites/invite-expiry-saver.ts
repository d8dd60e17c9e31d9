import * as normal from '@/services/groups/requests/group-invite-requests';
import { requireSession } from '@/services/store/signed-request';
import * as shown from '@/state/group-invites';
import { createInviteExpirySaver } from './create-invite-expiry-saver';

export const { refreshGroupInviteExpiry, saveGroupInviteExpiry, waitForGroupInviteExpiry } =
  createInviteExpirySaver({ normal, shown, requireSession });
