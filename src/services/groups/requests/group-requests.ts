import type { Did } from '@/lib/did';
import { notAvailable } from '@/services/groups/not-available';
import type { GroupRecord, GroupRole } from './group-types';

// Each is to ask the store. Until there are groups, none answers.

export const getGroup: (groupId: string) => Promise<GroupRecord | null> = notAvailable;

export const checkGroupMember: (groupId: string, did: Did) => Promise<{ isMember: boolean }> =
  notAvailable;

export const upsertMyGroupRef: (ref: {
  ownerDid: Did;
  groupId: string;
  role: GroupRole;
}) => Promise<void> = notAvailable;
