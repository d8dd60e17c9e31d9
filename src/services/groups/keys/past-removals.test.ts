import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { newGroupKey } from '@/services/crypto/social-crypto';
import { noteStoreEpoch } from '@/services/groups/requests/known-epochs';
import { putGroupKey } from './group-keyring';
import { notePastRemovals, withoutPastRemovals } from './past-removals';

const DID = canonicalDid('a1'.repeat(16));
const active = {
  memberRef: canonicalDid('b2'.repeat(16)),
  joinedEpoch: 2,
  status: 'active',
} as const;
const removed = { ...active, status: 'removed' } as const;

test.each([
  { when: 'the held key is newer', epochs: [6], mayHaveKey: false },
  { when: 'the group has a newer key', epochs: [7], mayHaveKey: true },
  { when: 'the store takes a newer epoch back', epochs: [7, 6], mayHaveKey: true },
  { when: 'an earlier removal was a lie', epochs: [6], next: active, mayHaveKey: true },
])(
  'if $when, a removed member may have the held key: $mayHaveKey',
  async ({ when, epochs, next, mayHaveKey }) => {
    const groupId = Buffer.from(when).toString('hex').slice(-32);
    await putGroupKey(DID, groupId, 6, newGroupKey());
    for (const epoch of epochs) noteStoreEpoch(groupId, epoch);
    await notePastRemovals(DID, groupId, [removed]);
    if (next) await notePastRemovals(DID, groupId, [next]);
    expect(await withoutPastRemovals(DID, groupId, [removed])).toEqual(mayHaveKey ? [removed] : []);
  },
);
