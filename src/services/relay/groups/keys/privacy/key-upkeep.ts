import { GROUP_KEY_STEP } from '@/core/build-config';
import { createSharedRuns } from '@/lib/shared-runs';
import { currentGroupKey } from '@/services/groups/keys/group-keyring';
import type { KeyRecoveries } from '@/services/relay/groups/keys/key-recoveries';
import { asMember, type MemberPorts } from './as-member';
import type { PrivacyKeyRequests } from './key-requests';
import type { KeySealing, Recipients } from './key-sealing';
import type { OwnerRotation } from './owner-rotation';

interface KeyUpkeepPorts extends MemberPorts {
  recoveries: KeyRecoveries;
  requests: PrivacyKeyRequests;
  rotation: OwnerRotation;
  sealing: KeySealing;
}

export type KeyUpkeep = ReturnType<typeof createKeyUpkeep>;

/** Sees to it that the members of a private group have its keys, as far as this one can. */
export function createKeyUpkeep(ports: KeyUpkeepPorts) {
  const { recoveries, requests, rotation, sealing } = ports;
  const runs = createSharedRuns<boolean>();

  /** Whether anybody has got one. */
  const distribute = (groupId: string, to: Recipients): Promise<boolean> => {
    const did = ports.account.session()?.did;
    return runs.run([did, groupId, JSON.stringify(to)].join(), async () => {
      const outcome = await sealing.sealPrivacyKeys(groupId, to);
      if (outcome === 'stuck') await rotation.rekey(groupId);
      return outcome !== 'nothing';
    });
  };

  /** Another device of the owner, or a member, may have what this one lacks. */
  async function recoverOwnKey(did: string, groupId: string): Promise<void> {
    await recoveries.noteMiss(did, groupId);
    requests.maybeSendPrivacyKeyReq(groupId);
    recoveries.noteAttempt(groupId);
    if (recoveries.isHopeless(groupId)) await rotation.rekey(groupId);
  }

  async function keepAsOwner(did: string, groupId: string): Promise<void> {
    const key = await rotation.checkKey(groupId);
    if (key === 'held') {
      recoveries.clearKeyRecovery(groupId);
      await distribute(groupId, 'newcomers');
    } else if (key === 'owed' || (key === 'missing' && !GROUP_KEY_STEP)) {
      await rotation.rekey(groupId);
    } else if (key === 'missing' && ports.account.isConnected()) {
      await recoveries.run(did, groupId, () => recoverOwnKey(did, groupId));
    }
  }

  return {
    distribute,

    async keepPrivacyKeys(groupId: string): Promise<void> {
      await asMember(ports, groupId, async ({ did, isOwner }) => {
        if (isOwner) await keepAsOwner(did, groupId);
        else if (!(await currentGroupKey(did, groupId))) requests.maybeSendPrivacyKeyReq(groupId);
      });
    },
  };
}
