import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { EpochKey } from './epoch-key';
import { stepChain } from './group-key-chain';
import { planServe, type ServedMember, serveGroupKey } from './group-key-serving';

const GROUP = '00112233445566778899aabbccddeeff';
const ANN = canonicalDid('a1'.repeat(16));
const BEN = canonicalDid('b2'.repeat(16));
const keyOf = (epoch: number): EpochKey => ({ epoch, key: new Uint8Array(32).fill(epoch + 1) });
const member = (source: string, joinedEpoch: number): ServedMember => ({
  ...{ active: true, source, joinedEpoch },
});

test.each([
  ['the creator', 'normal', member('create', 1), [0, 4, 6], [0, 6]],
  ['an own device', 'normal', { ...member('create', 2), sameAccount: true }, [0, 2, 3], [2, 3]],
  ['a member who joined at 4', 'normal', member('invite-v2', 4), [0, 3, 4, 6], [4, 6]],
  ['one who joined later', 'normal', member('invite-v2', 5), [0, 3], []],
  ['a member of a private group', 'privacy', member('', 3), [1, 2, 3, 4], [3, 4]],
  ['one who was removed', 'normal', { ...member('create', 1), active: false }, [0, 1], []],
] as const)('%s of a %s group gets what they may read', (_who, kind, who, held, epochs) => {
  const requester = { sameAccount: false, ...who };
  const request = { kind, groupId: GROUP, held: held.map(keyOf), isJoinEpoch: () => false };
  const plan = planServe({ ...request, requester });
  expect(plan.give.map(({ epoch }) => epoch)).toEqual(epochs);
  expect(plan.derived).toEqual([]);
});

function setUp(held: number[], members: ServedMember[]) {
  const sendKey = vi.fn(async (_group: string, _did: string, _key: EpochKey) => {});
  const ports = {
    selfDid: () => ANN,
    heldKeys: async () => held.map(keyOf),
    putKeys: vi.fn(async () => {}),
    membership: async () => member('invite-v2', 5),
    members: () => members,
    sendKey,
  };
  const serve = (onlyEpoch?: number) =>
    serveGroupKey(ports, { kind: 'normal', groupId: GROUP, requester: BEN, onlyEpoch });
  return { ports, serve, sent: () => sendKey.mock.calls.map(([, , { epoch }]) => epoch) };
}

test('a key that joins led to is derived, kept and given', async () => {
  const { ports, serve, sent } = setUp([0, 3], [member('apply-v2', 4)]);
  expect(await serve()).toEqual({ sent: 1 });
  expect(sent()).toEqual([5]);
  expect(ports.putKeys).toHaveBeenCalledWith(GROUP, stepChain(keyOf(3).key, 3, 5, GROUP));
});

test('nobody is led past a key that was drawn anew', async () => {
  const { ports, serve } = setUp([0, 3], [member('create', 4)]);
  expect(await serve()).toEqual({ sent: 0 });
  expect(ports.putKeys).not.toHaveBeenCalled();
});

test('a single epoch can be asked for, but none from before joining', async () => {
  const { serve, sent } = setUp([4, 5, 6, 7], []);
  expect([await serve(6), await serve(4)]).toEqual([{ sent: 1 }, { sent: 0 }]);
  expect(sent()).toEqual([6]);
});

test('a failure is only logged', async () => {
  const { ports, serve } = setUp([5], []);
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  ports.sendKey.mockRejectedValue(new Error('offline'));
  expect(await serve()).toEqual({ sent: 0 });
  expect(warn).toHaveBeenCalledOnce();
});
