import type { GroupIdentity } from '@/services/crypto';
import { notAvailable } from '@/services/groups/not-available';
import type { PrivacyGroupMember, PrivacyGroupRecord } from './group-types';

interface PrivacyRoster {
  count: number;
  members: PrivacyGroupMember[];
}

// Each is to ask the store. Until there are groups, none answers.

export const getPrivacyRoster: (
  groupId: string,
  identity: GroupIdentity,
) => Promise<PrivacyRoster> = notAvailable;

export const getPrivacyGroup: (groupId: string) => Promise<PrivacyGroupRecord | null> =
  notAvailable;
