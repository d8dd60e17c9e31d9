import type { Did } from '@/lib/did';
import type { JoinEpochTest } from '@/services/groups/keys/group-key-chain';
import { readPrivacyKeyStep } from '@/services/groups/keys/privacy-key-step';
import type { PrivacyGroupMember } from '@/services/groups/requests/group-types';

type Roster = readonly Pick<PrivacyGroupMember, 'joinedEpoch'>[];

/**
 * Returns a function that tells whether an epoch began because somebody joined. Members derive the
 * key of such an epoch from the previous key.
 */
export function privacyJoinEpochsOf(members: Roster): JoinEpochTest {
  const epochs = new Set(members.map(({ joinedEpoch }) => joinedEpoch));
  return (epoch) => epochs.has(epoch);
}

/**
 * Returns a function that tells whether this device may derive an epoch's key from the previous
 * one.
 */
export async function steppedEpochs(
  did: Did,
  groupId: string,
  members: Roster,
): Promise<JoinEpochTest> {
  const base = await readPrivacyKeyStep(did, groupId);
  const isJoin = privacyJoinEpochsOf(members);
  return (epoch) => base !== null && epoch > base && isJoin(epoch);
}
