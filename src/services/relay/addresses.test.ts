import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import {
  groupAddr,
  hlcCompare,
  hlcEncode10,
  hlcReceive,
  hlcSendLocal,
  isUsableStamp,
  sessionAddr,
} from './addresses';

test('addresses are those that peers and stores work out', () => {
  const [one, other] = [
    hexToBytes('00112233445566778899aabbccddeeff'),
    new Uint8Array(16).fill(255),
  ];
  const session = 'a0917847f6bb5f62a8b5c9d9babfec3a38f0fcc2f7dedaeeba6bbec4d9697a96';
  expect(bytesToHex(sessionAddr(one, other))).toBe(session);
  expect(bytesToHex(sessionAddr(other, one))).toBe(session);
  expect(bytesToHex(groupAddr(Uint8Array.from({ length: 16 }, (_, i) => i)))).toBe(
    '8e30de95f8f14285efc02e4167bc96d647479e47c9e2cb32cb7ba9c4a173dabc',
  );
  expect(bytesToHex(hlcEncode10({ l: 1_700_000_000_000, c: 3 }))).toBe('018bcfe5680000000003');
});

test.each([
  ['time moved on', { l: 1, c: 7 }, 1, 9, 5, { l: 5, c: 0 }],
  ['all three agree', { l: 5, c: 7 }, 5, 9, 5, { l: 5, c: 10 }],
  ['only the own clock leads', { l: 9, c: 7 }, 5, 9, 6, { l: 9, c: 8 }],
  ['only the sender leads', { l: 5, c: 7 }, 9, 2, 6, { l: 9, c: 3 }],
  ['the sender leaves no room', { l: 5, c: 7 }, 9, Number.MAX_SAFE_INTEGER, 5, { l: 5, c: 8 }],
  ['the sender is past all time', { l: 5, c: 7 }, 2 ** 48, 0, 6, { l: 6, c: 0 }],
])('a received stamp is later than what was known: %s', (_, own, l, c, now, expected) => {
  expect(hlcReceive(own, l, c, now)).toEqual(expected);
  expect(hlcCompare(expected, own)).toBeGreaterThan(0);
});

test('nobody can send a stamp that is the last of all', () => {
  const now = Date.now();
  const day = 24 * 3_600_000;
  const last = { l: now + day, c: 2 ** 31 - 1 };
  expect(isUsableStamp(last, now)).toBe(true);
  const answer = hlcSendLocal(hlcReceive({ l: now, c: 0 }, last.l, last.c, now), now);
  expect(hlcCompare(answer, last)).toBeGreaterThan(0);
  expect(isUsableStamp(answer, now + 1)).toBe(true);
});

test('a sent stamp is later than the one before, even when the clock goes back', () => {
  expect(hlcSendLocal({ l: 5, c: 7 }, 6)).toEqual({ l: 6, c: 0 });
  expect(hlcSendLocal({ l: 5, c: 7 }, 4)).toEqual({ l: 5, c: 8 });
});
