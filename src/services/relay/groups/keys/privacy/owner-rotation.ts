import { hexToBytes } from '@noble/hashes/utils.js';
import { GROUP_KEY_STEP } from '@/core/build-config';
import type { Did } from '@/lib/did';
import { CodedError, logFailure, messageOf } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { isSteppedTo } from '@/services/groups/keys/group-key-chain';
import {
  beginOwedEpoch,
  drawOwedKey,
  isRotationOwed,
  noteOwedRotation,
  sealingGroupKey,
  settleOwedRotation,
} from '@/services/groups/keys/owed-rotation';
import { setPrivacyKeyStep } from '@/services/groups/keys/privacy-key-step';
import { isKeyDisputed } from '@/services/groups/keys/unconfirmed-keys';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import {
  checkPrivacyMember,
  rekeyPrivacyGroup,
  removePrivacyMember,
} from '@/services/groups/requests/privacy-group-requests';
import { getPrivacyRoster } from '@/services/groups/requests/privacy-group-roster';
import type { GroupFlowPorts } from '@/services/relay/groups/group-flow-ports';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import { asMember, type PrivacyMember, type Step } from './as-member';
import { privacyJoinEpochsOf } from './join-epochs';
import type { KeySealing } from './key-sealing';

interface OwnerRotationPorts
  extends Pick<GroupFlowPorts, 'account' | 'announcements' | 'chats' | 'groupStore'> {
  recoveries: KeyRecoveries;
  sealing: KeySealing;
  pullGroup(groupId: string): Promise<boolean>;
}

export type OwnerRotation = ReturnType<typeof createOwnerRotation>;

/**
 * If the relay is out of reach, the others are sent the new key later. The member is removed all the
 * same, and the owner must not read that this has failed.
 */
function failAsOwed(error: unknown): never {
  throw new CodedError('ERR_GROUP_KEY_OWED', messageOf(error));
}

/**
 * The owner's device makes a new key for a private group after each removal:
 *
 *     note that a key is due ── store begins an epoch ── save the key ── send it to all ── done
 *
 * If this is interrupted anywhere, the note makes the device finish it later.
 */
export function createOwnerRotation(ports: OwnerRotationPorts) {
  const { account, announcements, chats, groupStore, recoveries, sealing } = ports;
  const inTurn = createKeyedQueue();

  /**
   * Draws a new key for the group and sends it to all members. `begin` makes the store count a new
   * epoch, and returns its number.
   */
  async function rotate(
    { did, groupId }: PrivacyMember,
    begin: () => Promise<number>,
    step: Step,
  ): Promise<void> {
    await step(noteOwedRotation(did, groupId));
    const epoch = await step(begin());
    await step(drawOwedKey(did, groupId, epoch));
    if (GROUP_KEY_STEP) await step(setPrivacyKeyStep(did, groupId, epoch));
    recoveries.clearKeyRecovery(groupId);
    groupStore.setGroupRecovering(groupId, false);
    chats
      .flushOutboxForGroup(groupId)
      .catch(logFailure('[privacy] sending what waited for a key failed:'));
    await step(handOut(did, groupId).catch(failAsOwed));
  }

  async function handOut(did: Did, groupId: string): Promise<void> {
    await sealing.sealPrivacyKeys(groupId, 'everybody');
    await settleOwedRotation(did, groupId);
    void announcements.resealAnnouncementIfNeeded(did, groupId, true);
    // The pull also sends texts again that were written with a false key.
    ports.pullGroup(groupId).catch(logFailure('[privacy] no pull after a new key:'));
    console.log(`[privacy] 群钥已轮换下发 group=${groupId.slice(0, 8)}`);
  }

  /** Whether this device has the group's current key, or one from which it can be derived. */
  async function isUpToDate({ did, groupId, identity, isOwner }: PrivacyMember, step: Step) {
    const current = await step(sealingGroupKey(did, groupId));
    if (!current) return false;
    // If members have given the owner different keys, a new one settles it.
    if (isOwner && (await step(isKeyDisputed(did, groupId, current.keyEpoch)))) return false;
    const { keyEpoch } = await step(checkPrivacyMember(groupId, identity.sign.publicKey));
    if (keyEpoch <= current.keyEpoch) return true;
    const { members } = await step(getPrivacyRoster(groupId, identity));
    return isSteppedTo(current.keyEpoch, keyEpoch, privacyJoinEpochsOf(members));
  }

  return {
    /**
     * Makes a new key for the group and sends it to all members. If two devices try this at once,
     * one of them fails, because the store begins only one new epoch.
     */
    rekey: (groupId: string): Promise<void> =>
      inTurn(groupId, async () => {
        await asMember(ports, groupId, async (member, step) => {
          const { did, identity } = member;
          const beginAfter = async (epoch: number) =>
            (await rekeyPrivacyGroup(groupId, epoch, identity)).updatedEpoch;
          const begin = async () => {
            const { keyEpoch } = await checkPrivacyMember(groupId, identity.sign.publicKey);
            const epoch = await beginOwedEpoch(did, groupId, keyEpoch, beginAfter);
            return epoch > keyEpoch ? epoch : 0;
          };
          await rotate(member, begin, step);
        });
      }),

    /**
     * Whether this device has the key that the group needs. After a removal the old key counts as
     * "missing", because the removed member has it too. "owed": this owner has to make the key, so
     * nobody else can have it. Undefined if the user has signed out or isn't a member.
     */
    checkKey: (groupId: string): Promise<'held' | 'missing' | 'owed' | undefined> =>
      inTurn(groupId, () =>
        asMember(ports, groupId, async (member, step) => {
          const { did } = member;
          const isOwed = await step(isRotationOwed(did, groupId));
          if (!(await isUpToDate(member, step))) return isOwed ? 'owed' : 'missing';
          if (isOwed) await step(handOut(did, groupId));
          return 'held';
        }),
      ),

    async kickAndRotatePrivacyGroup(groupId: string, signPubHex: string): Promise<void> {
      const session = account.session();
      if (!session || !account.transport()) throw new Error('relay-service 未启动');
      if (groupStore.getMyGroup(groupId)?.role !== 'owner') {
        throw new Error('仅群主可移出隐私群成员');
      }
      if (!(await getGk(session.did, groupId))) {
        throw new Error('本地无该隐私群匿名身份(gk),无法移出成员');
      }
      await inTurn(groupId, async () => {
        await asMember(ports, groupId, async (member, step) => {
          const begin = async () =>
            (await removePrivacyMember(groupId, hexToBytes(signPubHex), member.identity))
              .updatedEpoch;
          await rotate(member, begin, step);
        });
      });
    },
  };
}
