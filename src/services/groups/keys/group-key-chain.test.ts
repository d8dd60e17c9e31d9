import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import {
  adoptByProof,
  announcementKey,
  chainPosition,
  heldMessageDisposition,
  stepChain,
  stepGroupKey,
} from './group-key-chain';

const KEY = Uint8Array.from({ length: 32 }, (_, place) => place);
const GROUP = '00112233445566778899aabbccddeeff';
const held = (...epochs: number[]) => epochs.map((epoch) => ({ epoch, key: KEY }));

test('derives the keys that every other device derives', () => {
  const chain = stepChain(KEY, 1, 3, GROUP);
  expect(chain.map(({ epoch }) => epoch)).toEqual([2, 3]);
  expect(chain.map(({ key }) => bytesToHex(key)).at(-1)).toBe(
    '74621fbea7d588ce8bcb8beada8d3d6dabcfef8593635d386ac7aa4d4f3d5cc7',
  );
  expect(chain[1]?.key).toEqual(stepGroupKey(stepGroupKey(KEY, GROUP, 2), GROUP, 3));
  expect(stepChain(KEY, 3, 3, GROUP)).toEqual([]);

  expect([0, 2].map((epoch) => bytesToHex(announcementKey(KEY, GROUP, epoch)))).toEqual([
    '2d84f3486ac24120535adc4ebd0ee88539eba5c9c34f49e8259964f5d8f185d7',
    '8d2bccf93ef8d156d5c71162a77f9fe3f5c5cb9120d90b8cdb7414d5756dd899',
  ]);
});

test.each([
  ['normal', 0, 1],
  ['normal', 1, 1],
  ['normal', 5, 5],
  ['privacy', 0, 0],
] as const)('in a %s group epoch %i stands at position %i', (kind, epoch, position) => {
  expect(chainPosition(kind, epoch)).toBe(position);
});

test.each([
  ['wait', 3, 'normal', null],
  ['skip', 3, 'normal', 4],
  ['wait', 4, 'normal', 4],
  ['wait', 0, 'normal', 1],
  ['skip', 0, 'privacy', 1],
] as const)(
  '%s: epoch %i of a %s group, readable from %s',
  (answer, epoch, kind, firstReadable) => {
    expect(heldMessageDisposition(epoch, kind, firstReadable)).toBe(answer);
  },
);

const anyJoined = { groupId: GROUP, isJoinEpoch: () => true };

test('adopts a key that the proof accepts, with all keys on the way', () => {
  const right = stepChain(KEY, 10, 12, GROUP);
  const proof = vi.fn((key: Uint8Array) => bytesToHex(key) === bytesToHex(right[1]?.key ?? KEY));
  const keys = [...held(10), { epoch: 11, key: KEY }];
  expect(adoptByProof(keys, { ...anyJoined, target: 12, kind: 'privacy', proof })).toEqual(right);
  expect(proof).toHaveBeenCalledTimes(2);

  const always = { ...anyJoined, proof: () => true };
  expect(adoptByProof(held(0), { ...always, target: 2, kind: 'normal' })).toEqual([
    { epoch: 2, key: stepGroupKey(KEY, GROUP, 2) },
  ]);
});

test('finds the key of a newcomer also when the next one, drawn anew, came first', () => {
  const joined = { target: 6, groupId: GROUP, kind: 'privacy' as const };
  const isJoinEpoch = (position: number) => position === 6;
  const adopt = (epochs: number[]) =>
    adoptByProof(held(...epochs), { ...joined, isJoinEpoch, proof: () => true });
  expect(adopt([5, 7])).toEqual([{ epoch: 6, key: stepGroupKey(KEY, GROUP, 6) }]);
  expect(adopt([4, 7])).toBeNull();
});

test('whoever was removed can not lead the others to a key that they know', () => {
  const afterRemoval = { target: 5, groupId: GROUP, kind: 'normal' as const, proof: () => true };
  const isJoinEpoch = (position: number) => position !== 4;
  expect(adoptByProof(held(3), { ...afterRemoval, isJoinEpoch })).toBeNull();
  expect(adoptByProof(held(4), { ...afterRemoval, isJoinEpoch })).toHaveLength(1);
});

test.each([
  { name: 'nothing is held', epochs: [], target: 5, tries: 0 },
  { name: 'the epoch itself is held', epochs: [4, 5], target: 5, tries: 0 },
  { name: '64 steps away', epochs: [10], target: 74, tries: 1 },
  { name: '65 steps away', epochs: [10], target: 75, tries: 0 },
  { name: 'five keys are held', epochs: [6, 7, 8, 9, 10], target: 12, tries: 4 },
])('without a right key, $name: $tries tries', ({ epochs, target, tries }) => {
  const proof = vi.fn((_key: Uint8Array) => false);
  const search = { ...anyJoined, target, kind: 'normal' as const, proof };
  expect(adoptByProof(held(...epochs), search)).toBeNull();
  expect(proof).toHaveBeenCalledTimes(tries);
});
