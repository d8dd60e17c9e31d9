import { expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { createGroupUiCommands } from './group-ui-commands';

const [BEN, CAT] = ['b', 'c'].map((digit) => canonicalDid(digit.repeat(32))) as [Did, Did];

function setUp({ keyStep = true } = {}) {
  const steps: unknown[][] = [];
  const note = (step: string, fails = false) =>
    vi.fn(async (...args: unknown[]) => {
      steps.push([step, ...args]);
      if (fails) throw new Error('offline');
    });
  const groups = {
    addGroupMembers: vi.fn(async (_: string, dids: readonly Did[]) => ({
      added: dids.map((did, index) => ({ did, epoch: index + 4 })),
      announcement: keyStep ? 'Added' : null,
      failure: undefined as unknown,
    })),
    resolveGroupApplication: vi.fn(async () => ({ announcement: keyStep ? 'Joined' : null })),
    removeGroupMember: async () => 7,
  };
  const relay = {
    // `true` makes `admitMembers` always fail. The commands must succeed all the same, because new
    // members ask for a missing key themselves.
    admitMembers: note('admit', true),
    distributeGroupKey: note('give'),
    rotateGroupKeyAfterKick: note('rotate'),
    kickAndRotatePrivacyGroup: note('remove'),
  };
  const endPrivateLink = note('end link');
  const commands = createGroupUiCommands({
    ...{ groups, relay, endPrivateLink },
    keyStep: () => keyStep,
  });
  const { kickAndRotatePrivacyGroup } = relay;
  return { groups, endPrivateLink, kickAndRotatePrivacyGroup, steps, ...commands };
}

test('whoever is let in gets keys, and whoever has to go shares none of the next', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { steps, addMembers, resolveApplication, removeMember } = setUp();
  await addMembers('g', [BEN, CAT]);
  await resolveApplication('g', CAT, true);
  await resolveApplication('g', BEN, false);
  await removeMember('g', BEN);
  const newcomer = (did: string, joinedEpoch: number) => ({
    did,
    membership: expect.objectContaining({ memberRef: did, joinedEpoch, source: 'owner-add' }),
  });
  expect(steps).toEqual([
    ['admit', 'g', [newcomer(BEN, 4), newcomer(CAT, 5)], 'Added'],
    ['admit', 'g', [{ did: CAT }], 'Joined'],
    ['rotate', 'g', 7, BEN],
  ]);
});

test('whoever was added before a failure gets a key all the same', async () => {
  const { steps, addMembers, groups } = setUp({ keyStep: false });
  const added = [{ did: BEN, epoch: 4 }];
  const failure = new Error('full');
  groups.addGroupMembers.mockResolvedValueOnce({ added, announcement: null, failure });
  await expect(addMembers('g', [BEN, CAT])).rejects.toBe(failure);
  expect(steps).toEqual([['give', 'g', [BEN]]]);
});

test('whoever was perhaps added gets a key if the store says so', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { steps, addMembers, groups } = setUp();
  const failure = new Error('offline');
  groups.addGroupMembers.mockResolvedValueOnce({ added: [], announcement: null, failure });
  await expect(addMembers('g', [BEN, CAT])).rejects.toBe(failure);
  expect(steps).toEqual([['admit', 'g', [{ did: BEN }], undefined]]);
});

test('where keys aren’t stepped, newcomers get the current one', async () => {
  const { steps, addMembers, resolveApplication, groups } = setUp({ keyStep: false });
  await addMembers('g', [BEN]);
  await resolveApplication('g', CAT, true);
  expect(steps).toEqual([
    ['give', 'g', [BEN]],
    ['give', 'g', [CAT]],
  ]);
  groups.resolveGroupApplication.mockRejectedValueOnce(new Error('offline'));
  await expect(resolveApplication('g', BEN, true)).rejects.toThrow('offline');
  expect(steps).toHaveLength(2);
});

test('nobody is removed from a private group while its old link would let them in again', async () => {
  const { steps, endPrivateLink, kickAndRotatePrivacyGroup, removePrivateMember } = setUp();
  const group = { groupId: 'g', selfDid: BEN, name: 'Masks' };
  endPrivateLink.mockRejectedValueOnce(new Error('offline'));
  await expect(removePrivateMember(group, 'cat')).rejects.toThrow('offline');
  expect(steps).toEqual([]);
  await removePrivateMember(group, 'cat');
  expect(steps).toEqual([
    ['end link', group],
    ['remove', 'g', 'cat'],
  ]);
  kickAndRotatePrivacyGroup.mockRejectedValueOnce(new Error('offline'));
  await expect(removePrivateMember(group, 'cat')).rejects.toThrow(
    expect.objectContaining({ code: 'ERR_ONLY_LINK_ENDED' }),
  );
});
