import { broadcastGroupMeetingRecord } from '@/state/chats';
import { getMyGroup, isMyGroupsReady } from '@/state/groups';
import { identityContext } from '@/state/identity-context';
import { createTellGroup } from './create-tell-group';

export const tellGroup = createTellGroup({
  broadcastGroupMeetingRecord,
  signedInDid: () => identityContext.auth().did,
  isGroupGone: (groupId) => isMyGroupsReady() && !getMyGroup(groupId),
});
