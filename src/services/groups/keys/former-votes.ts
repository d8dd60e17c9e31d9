import { type Did, didHex } from '@/lib/did';
import { nothingIfDamaged } from '@/lib/errors';
import { parseSecretJson } from '@/lib/secret-json';
import { secretStore } from '@/services/groups/secret-store';
import { kvGet, kvRemove } from '@/state/persist';
import { decodeVotes, NO_VOTES, type VotesByEpoch } from './key-votes';

// Earlier versions of the app stored the votes for a group's keys in an entry of their own. Even
// earlier ones stored only a list of the epochs whose keys might be false.

const votesOf = (did: Did, groupId: string): string =>
  `group-keys-unconfirmed.${didHex(did)}.${groupId}`;
const epochsOf = (did: Did, groupId: string): string => `group-doubts.${didHex(did)}.${groupId}`;

export async function readFormerVotes(did: Did, groupId: string): Promise<VotesByEpoch> {
  const votes = await secretStore
    .get(votesOf(did, groupId))
    .then((text) => (text === null ? null : decodeVotes(parseSecretJson(text))))
    .catch(nothingIfDamaged);
  if (votes) return votes;
  const stored = await kvGet(epochsOf(did, groupId)).catch(nothingIfDamaged);
  const epochs = Array.isArray(stored) ? stored.filter(Number.isInteger) : [];
  return new Map(epochs.map((epoch) => [epoch, NO_VOTES]));
}

export async function removeFormerVotes(did: Did, groupId: string): Promise<void> {
  await secretStore.remove(votesOf(did, groupId));
  await kvRemove(epochsOf(did, groupId));
}
