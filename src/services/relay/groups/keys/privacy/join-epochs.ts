import type { Did } from '@/lib/did';
import type { JoinEpochTest } from '@/services/groups/keys/group-key-chain';
import { readPrivacyKeyStep } from '@/services/groups/keys/privacy-key-step';
import type { PrivacyGroupMember } from '@/services/groups/requests/group-types';

type Roster = readonly Pick<PrivacyGroupMember, 'joinedEpoch'>[];

/** Whether an epoch began with somebody joining, and so not with a removal. */
export function joinsOf(members: Roster): JoinEpochTest {
  const epochs = new Set(members.map(({ joinedEpoch }) => joinedEpoch));
  return (epoch) => epochs.has(epoch);
}

/** Whether members step to the key of an epoch by themselves. */
export async function steppedEpochs(
  did: Did,
  groupId: string,
  members: Roster,
): Promise<JoinEpochTest> {
  const base = await readPrivacyKeyStep(did, groupId);
  const isJoin = joinsOf(members);
  return (epoch) => base !== null && epoch > base && isJoin(epoch);
}
