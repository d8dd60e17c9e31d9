import { expect, test } from 'vitest';
import { randomBytes } from './primitives';
import { type ShamirShare, shamirCombine, shamirSplit } from './shamir';

const secret = randomBytes(32);
const pick = (shares: ShamirShare[], ...points: number[]) =>
  points.map((x) => shares.find((share) => share.x === x) as ShamirShare);

test('any k shares give the secret back, in any order', () => {
  const shares = shamirSplit(secret, 3, 5);
  expect(shares.map(({ x }) => x)).toEqual([1, 2, 3, 4, 5]);
  for (const points of [
    [1, 2, 3],
    [5, 1, 4],
    [4, 3, 2, 5],
    [2, 1, 3, 5, 4],
  ]) {
    expect(shamirCombine(pick(shares, ...points))).toEqual(secret);
  }
  expect(shamirCombine(pick(shares, 1, 2))).not.toEqual(secret);
  expect(shamirCombine(pick(shares, 4))).toEqual(pick(shares, 4)[0]?.y);
});

test('splits to the limits', () => {
  expect(shamirSplit(secret, 1, 3).map(({ y }) => y)).toEqual([secret, secret, secret]);
  expect(shamirCombine(shamirSplit(secret, 255, 255))).toEqual(secret);
});

test('combines shares that another program made', () => {
  // Points of the line 0x53 + 0xca·x. In this field, 0x53 · 0xca is 1.
  const shares = [1, 0x53].map((x) => ({ x, y: Uint8Array.of(x === 1 ? 0x53 ^ 0xca : 0x53 ^ 1) }));
  expect(shamirCombine(shares)).toEqual(Uint8Array.of(0x53));
});

test.each([
  [0, 3],
  [4, 3],
  [2, 256],
  [1.5, 3],
])('refuses %d of %d', (k, n) => {
  expect(() => shamirSplit(secret, k, n)).toThrow(`非法 (k,n)=(${k},${n})：需 1 ≤ k ≤ n ≤ 255。`);
});

test('refuses what is no set of shares', () => {
  const [share] = shamirSplit(secret, 2, 2) as [ShamirShare];
  expect(() => shamirSplit(new Uint8Array(), 1, 1)).toThrow('secret 不能为空。');
  expect(() => shamirCombine([])).toThrow('至少需要一片分片。');
  expect(() => shamirCombine([share, share])).toThrow('分片求值点 x 必须互异。');
  expect(() => shamirCombine([share, { x: 2, y: new Uint8Array(33) }])).toThrow(
    '各分片长度必须一致。',
  );
});
