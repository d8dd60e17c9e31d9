import { useSyncExternalStore } from 'react';
import * as table from '@/services/groups/device-store/group-dao';
import { createGroupsStore } from '@/services/groups/device-store/groups-store';
import { onPrivacyMemberCount } from '@/services/groups/requests/privacy-group-roster';
import { getAccountDb, openAccountDb } from './db/account-db';

/** The whole store, to be passed to services. Other code imports the functions below. */
export const groupsStore = createGroupsStore(
  {
    openAccountDb,
    getAccountDb,
  },
  table,
);

export const {
  subscribeMyGroups,
  allMyGroups,
  getMyGroup,
  getMyGroupIds,
  getGroupMembers,
  hasGroupMembersSnapshot,
  isGroupRecovering,
  isGroupDissolved,
  isMyGroupsReady,
  getMuteAllUntil,
  getPrivateCount,
  upsertMyGroup,
  removeMyGroup,
  setGroupMembers,
  upsertGroupMember,
  removeGroupMember,
  setGroupRecovering,
  setGroupDissolved,
  setMuteAllUntil,
  loadGroupsForDid,
  clearGroupsInMemory,
  clearGroupsForDid,
} = groupsStore;

onPrivacyMemberCount(groupsStore.setPrivateCount);

export const useMyGroups = () => useSyncExternalStore(subscribeMyGroups, allMyGroups);

export const useMyGroupsReady = () => useSyncExternalStore(subscribeMyGroups, isMyGroupsReady);

export const useGroupMembers = (groupId: string) =>
  useSyncExternalStore(subscribeMyGroups, () => getGroupMembers(groupId));

export const useGroupRecovering = (groupId: string) =>
  useSyncExternalStore(subscribeMyGroups, () => isGroupRecovering(groupId));

export const useGroupDissolved = (groupId: string) =>
  useSyncExternalStore(subscribeMyGroups, () => isGroupDissolved(groupId));

export const useMuteAllUntil = (groupId: string) =>
  useSyncExternalStore(subscribeMyGroups, () => getMuteAllUntil(groupId));
