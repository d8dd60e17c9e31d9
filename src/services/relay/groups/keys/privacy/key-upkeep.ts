import { bytesToHex } from '@noble/hashes/utils.js';
import { GROUP_KEY_STEP } from '@/core/build-config';
import type { Did } from '@/lib/did';
import { createSharedRuns } from '@/lib/shared-runs';
import { currentGroupKey } from '@/services/groups/keys/group-keyring';
import { cachedPrivacyRoster } from '@/services/groups/requests/privacy-group-roster';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import type { KeyUpdate } from '@/services/wire/relay-codec';
import { asMember, type MemberPorts, type PrivacyMember } from './as-member';
import type { PrivacyKeyRequests } from './key-requests';
import type { KeySealing, LateAskers, Recipients } from './key-sealing';
import type { OwnerRotation } from './owner-rotation';

interface KeyUpkeepPorts extends MemberPorts {
  recoveries: KeyRecoveries;
  requests: PrivacyKeyRequests;
  rotation: OwnerRotation;
  sealing: KeySealing;
}

export type KeyUpkeep = ReturnType<typeof createKeyUpkeep>;

/** Makes sure that the members of a private group have its keys, as far as this member can. */
export function createKeyUpkeep(ports: KeyUpkeepPorts) {
  const { recoveries, requests, rotation, sealing } = ports;
  const runs = createSharedRuns<boolean>();
  /**
   * For each identity and each group that it owns: the members who have asked for the group's keys
   * and got no answer yet.
   */
  const lateAskers = new Map<string, LateAskers>();

  const askersIn = (groupId: string): string => `${ports.account.session()?.did}/${groupId}`;

  /**
   * Sends a private group's keys to the members named by `to`. Returns whether anybody was sent a
   * key.
   */
  const distribute = (groupId: string, to: Recipients): Promise<boolean> => {
    const did = ports.account.session()?.did;
    return runs.run([did, groupId, JSON.stringify(to)].join(), async () => {
      const outcome = await sealing.sealPrivacyKeys(groupId, to);
      if (outcome === 'stuck') await rotation.rekey(groupId);
      return outcome !== 'nothing';
    });
  };

  /**
   * For a device of the group's owner that lacks a group key: asks the owner's other devices and
   * the members for it. If nobody has sent it after several attempts, makes a new key.
   */
  async function recoverOwnKey(did: Did, groupId: string): Promise<void> {
    await recoveries.noteMiss(did, groupId);
    requests.maybeSendPrivacyKeyReq(groupId);
    recoveries.noteAttempt(groupId);
    if (recoveries.isHopeless(groupId)) await rotation.rekey(groupId);
  }

  /**
   * Sends the keys to all members who wait for them, with one message for each key. If the relay is
   * out of reach, they wait for the next attempt.
   */
  async function answerLateAskers(groupId: string): Promise<void> {
    const key = askersIn(groupId);
    const late = lateAskers.get(key);
    if (!late) return;
    await distribute(groupId, late);
    // These requests are answered now. But if a member has asked for keys meanwhile,
    // `noteLateAsker` has saved a new list, which must stay.
    if (lateAskers.get(key) === late) lateAskers.delete(key);
  }

  const lookAgain = (groupId: string, members = 0): void =>
    recoveries.lookAgain(groupId, () => keepPrivacyKeys(groupId), members);

  async function keepAsOwner({ did, groupId, identity }: PrivacyMember): Promise<void> {
    const key = await rotation.checkKey(groupId);
    if (key === 'held') {
      recoveries.clearKeyRecovery(groupId);
      await distribute(groupId, 'newcomers');
      await answerLateAskers(groupId);
      return;
    }
    // Looks for missing keys again after a pause. While offline that isn't needed, because the sync
    // after the next connection looks too.
    if (ports.account.isConnected()) {
      lookAgain(groupId, cachedPrivacyRoster(groupId, identity).length);
    }
    if (key === 'owed' || (key === 'missing' && !GROUP_KEY_STEP)) {
      await rotation.rekey(groupId);
    } else if (key === 'missing' && ports.account.isConnected()) {
      await recoveries.run(did, groupId, () => recoverOwnKey(did, groupId));
    }
  }

  async function keepAsOther({ did, groupId, identity }: PrivacyMember): Promise<void> {
    const hasKey = await currentGroupKey(did, groupId);
    if (hasKey && !ports.groupStore.isGroupRecovering(groupId)) return;
    if (hasKey && (await rotation.checkKey(groupId)) === 'held') {
      recoveries.clearKeyRecovery(groupId);
      return;
    }
    requests.maybeSendPrivacyKeyReq(groupId);
    lookAgain(groupId, cachedPrivacyRoster(groupId, identity).length);
  }

  async function keepPrivacyKeys(groupId: string): Promise<void> {
    await asMember(ports, groupId, (member) =>
      member.isOwner ? keepAsOwner(member) : keepAsOther(member),
    );
  }

  return {
    distribute,
    keepPrivacyKeys,
    lookAgain,

    /**
     * On the owner's device, remembers a member's request for keys that is old or couldn't be
     * answered, so that `keepPrivacyKeys` answers it later. Does nothing on other members' devices.
     */
    noteLateAsker(groupId: string, signPub: string): void {
      if (ports.groupStore.getMyGroup(groupId)?.role !== 'owner') return;
      const { askers, given = [] } = lateAskers.get(askersIn(groupId)) ?? {};
      const latest = { ...askers, [signPub]: given.length };
      lateAskers.set(askersIn(groupId), { askers: latest, given });
    },

    /**
     * Notes which members were sent a key, by this device or another one. The group's owner then
     * needn't answer their earlier requests.
     */
    noteGivenKey(groupId: string, { keyEpoch, entries }: KeyUpdate): void {
      const late = lateAskers.get(askersIn(groupId));
      late?.given.push(...entries.map(({ boxPub }) => `${keyEpoch}:${bytesToHex(boxPub)}`));
    },
  };
}
