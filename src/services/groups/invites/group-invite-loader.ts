import { setGroupInviteExpiry } from '@/state/group-invites';
import { createGroupInviteLoader } from './create-group-invite-loader';

export const { loadGroupInvite, regenerateGroupInvite, endPrivateLink } = createGroupInviteLoader({
  setGroupInviteExpiry,
});
