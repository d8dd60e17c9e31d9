import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { ingestKeyDist } from './group-key-dist';
import {
  decodeKeyDistFrame,
  decodeKeyReqFrame,
  encodeKeyDistFrame,
  encodeKeyReqFrame,
} from './group-key-frames';

const GROUP = '00112233445566778899aabbccddeeff';
const [OWNER, MEMBER, SELF] = ['a1', 'b2', 'c3'].map((digits) => canonicalDid(digits.repeat(16)));
const key = new Uint8Array(32).fill(7);
const announcement = { epoch: 0, key: new Uint8Array(32).fill(8) };

test.each([
  [{ groupId: GROUP, keyEpoch: 0, key }, `0a10${GROUP}1a20`],
  [{ groupId: GROUP, keyEpoch: 5, key, announcement }, `0a10${GROUP}10051a20`],
])('a distribution keeps its form: %j', (frame, start) => {
  const bytes = encodeKeyDistFrame(frame);
  expect(bytesToHex(bytes).startsWith(start)).toBe(true);
  expect(decodeKeyDistFrame(bytes)).toEqual(frame);
});

test('a distribution with half an announcement key is still good for the group key', () => {
  const frame = { groupId: GROUP, keyEpoch: 5, key };
  const half = { epoch: 1, key: key.subarray(1) };
  expect(decodeKeyDistFrame(encodeKeyDistFrame({ ...frame, announcement: half }))).toEqual(frame);
});

test('a request names a group, and an epoch if only that is missing', () => {
  expect(decodeKeyReqFrame(encodeKeyReqFrame(GROUP))).toEqual({ groupId: GROUP });
  expect(decodeKeyReqFrame(encodeKeyReqFrame(GROUP, 0))).toEqual({ groupId: GROUP, epoch: 0 });
  expect(encodeKeyReqFrame(GROUP, 2 ** 33)).toHaveLength(24);
  expect(decodeKeyReqFrame(new Uint8Array(20))).toEqual({ groupId: '00'.repeat(20) });
});

test('keys come from the owner, or from whom the caller allows', async () => {
  const put = vi.fn(async () => {});
  const frame = encodeKeyDistFrame({ groupId: GROUP, keyEpoch: 5, key });
  const from = (sender: Did = NOBODY, allowed: Did[] = []) =>
    ingestKeyDist(put, { self: SELF ?? NOBODY, owner: OWNER ?? NOBODY, sender, allowed }, frame);

  await expect(from(MEMBER)).rejects.toThrow('拒收');
  expect(put).not.toHaveBeenCalled();
  await from(OWNER);
  await from(MEMBER, [MEMBER ?? NOBODY]);
  expect(put.mock.calls).toEqual(Array(2).fill([SELF, GROUP, 5, key]));
});
