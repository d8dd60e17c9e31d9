import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { GroupMessageDoors } from '@/services/relay/groups/keys/group-key-flows';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import { createPrivacyKeyAnswers } from './key-answers';
import { createKeyClaims } from './key-claims';
import { createPrivacyKeyRequests } from './key-requests';
import { createKeySealing } from './key-sealing';
import { createKeyUpkeep } from './key-upkeep';
import { createMembershipChecks } from './membership-checks';
import { createOwnerRotation } from './owner-rotation';

/**
 * Keys of private groups. Members don't know each other's identities, so all of this happens on the
 * group's topic: members who lack a key ask there, and members who have it encrypt it for them.
 */
export function createPrivacyKeyFlows(
  ports: GroupFlowPorts,
  messages: GroupMessageDoors,
  recoveries: KeyRecoveries,
) {
  const { account, announcements, chats, groupStore, privacyGroups } = ports;
  const { pullGroup, readToEnd, refreshGroupSubs } = messages;
  const requests = createPrivacyKeyRequests({ account, groupStore });
  const sealing = createKeySealing({ account, announcements, groupStore });
  const rotation = createOwnerRotation({
    account,
    announcements,
    chats,
    groupStore,
    recoveries,
    sealing,
    pullGroup,
  });
  const upkeep = createKeyUpkeep({ account, groupStore, recoveries, requests, rotation, sealing });
  const answers = createPrivacyKeyAnswers({ account, groupStore, requests, upkeep });
  const membership = createMembershipChecks({
    account,
    groupStore,
    privacyGroups,
    recoveries,
    requests,
    sealing,
    upkeep,
    readToEnd,
    refreshGroupSubs,
  });
  const claims = createKeyClaims({
    account,
    announcements,
    chats,
    groupStore,
    recoveries,
    pullGroup,
    noteKeyUpdate: answers.noteKeyUpdate,
    keepPrivacyKeys: upkeep.keepPrivacyKeys,
    checkRemoval: membership.checkRemoval,
  });

  return {
    ...claims,
    keepPrivacyKeys: upkeep.keepPrivacyKeys,
    noteMissingPrivacyKey: membership.noteMissingPrivacyKey,
    answerPrivacyKeyReq: answers.answerPrivacyKeyReq,
    noteStoredKeyUpdate: answers.noteStoredKeyUpdate,
    maybeSendPrivacyKeyReq: requests.maybeSendPrivacyKeyReq,
    kickAndRotatePrivacyGroup: rotation.kickAndRotatePrivacyGroup,
    reconcilePrivacyMembership: membership.reconcilePrivacyMembership,
    sweepDissolvedPrivacyGroups: membership.sweepDissolvedPrivacyGroups,

    /**
     * Asks for a private group's keys after this user has joined by a link. Members who are online
     * give them at once, otherwise those who come online later.
     */
    async onPrivacyGroupJoined(groupId: string): Promise<void> {
      refreshGroupSubs();
      upkeep.lookAgain(groupId);
      await Promise.all([requests.sendPrivacyKeyReq(groupId), pullGroup(groupId)]);
    },

    forgetPrivacyKeyState(): void {
      requests.forgetRequests();
      answers.forgetAnswers();
      membership.forgetChecks();
    },
  };
}
