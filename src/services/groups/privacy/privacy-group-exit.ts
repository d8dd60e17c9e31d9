import type { Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { whileCurrent } from '@/lib/while-current';
import type { GroupIdentity } from '@/services/crypto';
import type { GroupsStore } from '@/services/groups/device-store/groups-store';
import { createGroupRemoval, type GroupRemovalPorts } from '@/services/groups/forget-group';
import { confirmGroupWrite } from '@/services/groups/normal/group-exit';
import {
  checkPrivacyMember,
  dissolvePrivacyGroup,
  getPrivacyGroup,
  leavePrivacyGroup,
} from '@/services/groups/requests/privacy-group-requests';
import { checkSignedIn, isSignedIn } from '@/services/groups/signed-in';
import { toHex } from '@/services/store/bytes';
import type { IdentityContext } from '@/state/identity-context';
import { getGk, matchesPrivacyAdmission, privacyLeaves } from './privacy-gk';
import { privacyAdmissionId } from './privacy-leave';

export interface PrivacyGroupExitPorts extends GroupRemovalPorts {
  authSnapshot: IdentityContext['authSnapshot'];
  groups: Pick<GroupsStore, 'getMyGroup' | 'removeMyGroup'>;
  /** Tells the identity's other devices that it has left the group. */
  notifyPrivacyLeave(did: Did, groupId: string, admissionId: string): Promise<unknown>;
}

interface Exit {
  write(identity: GroupIdentity): Promise<unknown>;
  /**
   * Whether the store has carried out the request to leave or dissolve the group, although `write`
   * failed.
   */
  confirm(identity: GroupIdentity): Promise<boolean>;
}

/** Lets members leave a private group and owners dissolve it. */
export function createPrivacyGroupExit(ports: PrivacyGroupExitPorts) {
  const { authSnapshot, groups, notifyPrivacyLeave } = ports;
  const removeGroup = createGroupRemoval(ports);

  const flushPrivacyLeaves = (did: Did): Promise<void> =>
    privacyLeaves
      .flush(did, notifyPrivacyLeave)
      .catch(logFailure('[group-exit] Retaining pending privacy leave for retry:'));

  async function noteLeave(did: Did, groupId: string, admissionId: string): Promise<void> {
    await privacyLeaves.enqueue(did, groupId, admissionId);
    void flushPrivacyLeaves(did);
  }

  async function exit(
    did: Did,
    groupId: string,
    { write, confirm }: Exit,
    afterwards: (identity: GroupIdentity) => Promise<void> = async () => {},
  ): Promise<void> {
    checkSignedIn(authSnapshot, did);
    const outcome = await whileCurrent(
      () => authSnapshot().gen,
      async (step) => {
        const identity = await step(getGk(did, groupId));
        if (!identity) throw new CodedError('ERR_PRIVACY_IDENTITY_UNAVAILABLE');
        await step(
          confirmGroupWrite(
            () => write(identity),
            () => confirm(identity),
          ),
        );
        await step(afterwards(identity));
      },
    );
    if (outcome === 'stale') throw new CodedError('ERR_STALE_SESSION');
    await removeGroup(did, groupId);
  }

  return {
    /** Tells the identity's other devices that it has left, later if they can't be reached now. */
    noteLeave,

    leavePrivacyGroupFlow: (did: Did, groupId: string): Promise<void> =>
      exit(
        did,
        groupId,
        {
          write: (identity) => leavePrivacyGroup(groupId, identity),
          confirm: async ({ sign }) =>
            (await checkPrivacyMember(groupId, sign.publicKey)).status === 'left',
        },
        ({ sign }) => noteLeave(did, groupId, privacyAdmissionId(sign.secretKey)),
      ),

    dissolvePrivacyGroupFlow: (did: Did, groupId: string): Promise<void> =>
      exit(did, groupId, {
        write: (identity) => dissolvePrivacyGroup(groupId, identity),
        async confirm({ sign }) {
          const group = await getPrivacyGroup(groupId);
          return !!group?.dissolved && group.ownerAnon === toHex(sign.publicKey);
        },
      }),

    /**
     * Removes the group because the user has left it on another device. Does nothing if
     * `admissionId` names an earlier membership, because the user may have joined again.
     */
    async applyPrivacyLeave(did: Did, groupId: string, admissionId: string): Promise<void> {
      if (!isSignedIn(authSnapshot, did)) return;
      const { gen } = authSnapshot();
      const held = groups.getMyGroup(groupId);
      const isMeant = await matchesPrivacyAdmission(did, groupId, admissionId);
      if (!isMeant || authSnapshot().gen !== gen || groups.getMyGroup(groupId) !== held) return;
      await removeGroup(did, groupId);
    },

    /**
     * Sends the notices about left groups that couldn't be sent before. Never fails: the rest stays
     * for next time.
     */
    flushPrivacyLeaves,
  };
}
