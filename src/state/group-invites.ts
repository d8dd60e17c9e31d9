import { useSyncExternalStore } from 'react';
import type { Did } from '@/lib/did';
import { createGroupInviteState } from '@/services/groups/normal/group-invite-state';

const invites = createGroupInviteState();

export const { setGroupInviteExpiry, getGroupInviteExpiry, clearGroupInviteExpiry } = invites;

export const useGroupInviteExpiry = (did: Did, groupId: string) =>
  useSyncExternalStore(invites.subscribe, () => invites.heldInviteExpiry(did, groupId));
