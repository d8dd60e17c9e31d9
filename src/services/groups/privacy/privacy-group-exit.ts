import type { Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import type { GroupIdentity } from '@/services/crypto';
import type { GroupsStore } from '@/services/groups/device-store/groups-store';
import { createGroupRemoval } from '@/services/groups/forget-group';
import { createGroupExit, type GroupExitPorts } from '@/services/groups/normal/group-exit';
import { checkGroupMember } from '@/services/groups/requests/group-requests';
import {
  checkPrivacyMember,
  dissolvePrivacyGroup,
  getPrivacyGroup,
  leavePrivacyGroup,
} from '@/services/groups/requests/privacy-group-requests';
import { isSignedIn } from '@/services/groups/signed-in';
import { toHex } from '@/services/store/bytes';
import { getGk, matchesPrivacyAdmission, privacyLeaves } from './privacy-gk';
import { NORMAL_GROUP_LEFT, privacyAdmissionId } from './privacy-leave';

export interface PrivacyGroupExitPorts extends GroupExitPorts {
  groups: Pick<GroupsStore, 'getMyGroup' | 'removeMyGroup'>;
  /** Tells the identity's other devices that it has left the group. */
  notifyPrivacyLeave(did: Did, groupId: string, admissionId: string): Promise<unknown>;
}

/** Lets members leave a private group and owners dissolve it. */
export function createPrivacyGroupExit(ports: PrivacyGroupExitPorts) {
  const { authSnapshot, groups, notifyPrivacyLeave } = ports;
  const exit = createGroupExit(ports);
  const removeGroup = createGroupRemoval(ports);

  const flushPrivacyLeaves = (did: Did): Promise<void> =>
    privacyLeaves
      .flush(did, notifyPrivacyLeave)
      .catch(logFailure('[group-exit] Retaining pending privacy leave for retry:'));

  async function noteLeave(did: Did, groupId: string, admissionId: string): Promise<void> {
    await privacyLeaves.enqueue(did, groupId, admissionId);
    void flushPrivacyLeaves(did);
  }

  async function identityIn(did: Did, groupId: string): Promise<GroupIdentity> {
    const identity = await getGk(did, groupId);
    if (!identity) throw new CodedError('ERR_PRIVACY_IDENTITY_UNAVAILABLE');
    return identity;
  }

  return {
    /** Tells the identity's other devices that it has left, later if they can't be reached now. */
    noteLeave,

    async leavePrivacyGroupFlow(did: Did, groupId: string): Promise<void> {
      const identity = await identityIn(did, groupId);
      const { publicKey, secretKey } = identity.sign;
      await exit(
        did,
        groupId,
        () => leavePrivacyGroup(groupId, identity),
        async () => (await checkPrivacyMember(groupId, publicKey)).status === 'left',
        () => noteLeave(did, groupId, privacyAdmissionId(secretKey)),
      );
    },

    async dissolvePrivacyGroupFlow(did: Did, groupId: string): Promise<void> {
      const identity = await identityIn(did, groupId);
      await exit(
        did,
        groupId,
        () => dissolvePrivacyGroup(groupId, identity),
        async () => {
          const group = await getPrivacyGroup(groupId);
          return !!group?.dissolved && group.ownerAnon === toHex(identity.sign.publicKey);
        },
      );
    },

    /**
     * Removes a group, private or normal, that the user has left on another device. The user may
     * have joined it again since. A private group stays if `admissionId` names an earlier
     * membership. About a normal group the store is asked: if it can't be reached, this fails, and
     * the message from the other device is delivered again later.
     */
    async applyPrivacyLeave(did: Did, groupId: string, admissionId: string): Promise<void> {
      if (!isSignedIn(authSnapshot, did)) return;
      const { gen } = authSnapshot();
      const held = groups.getMyGroup(groupId);
      const isOver =
        admissionId === NORMAL_GROUP_LEFT
          ? !(await checkGroupMember(groupId, did)).isMember
          : await matchesPrivacyAdmission(did, groupId, admissionId);
      if (!isOver || authSnapshot().gen !== gen || groups.getMyGroup(groupId) !== held) return;
      await removeGroup(did, groupId);
    },

    /**
     * Sends the notices about left groups that couldn't be sent before. Never fails: the rest stays
     * for next time.
     */
    flushPrivacyLeaves,
  };
}
