import { describe, expect, test } from 'vitest';
import { BN254_FIELD_PRIME as r } from './constants';
import { didFromSeed, isValidDid } from './did-seed';
import {
  bytesToFieldBE,
  bytesToFieldLE,
  fieldToHex,
  hashBytesToFieldWithLen,
  mimcHash,
  poseidon,
} from './field-hash';
import { generateEphemeralKey, generateSalt } from './login-values';

const ab = new TextEncoder().encode('ab');

test('poseidon takes 1 to 16 inputs', () => {
  expect(poseidon(Array(16).fill(1n))).toBeLessThan(r);
  for (const count of [0, 17]) {
    expect(() => poseidon(Array(count).fill(1n))).toThrow(
      expect.objectContaining({
        code: 'UNSUPPORTED_POSEIDON_ARITY',
        message: `Poseidon 仅支持 1..16 个输入，收到 ${count} 个。`,
      }),
    );
  }
});

test('mimcHash', () => {
  const hash = fieldToHex(mimcHash([1n, 2n]));
  expect(fieldToHex(mimcHash([0n]))).toBe(
    '2c7298fd87d3039ffea208538f6b297b60b373a63792b4cd0654fdc88fd0d6ee',
  );
  expect(hash).toBe('07f751d627280b8f73ebe288d68acd77dc2fd6962debda017df192e355065814');
  expect(didFromSeed(hash)).toBe('did:zq:f751d627280b8f73ebe288d68acd77dc');

  expect(() => mimcHash([])).toThrow('MiMC 至少需要 1 个输入。');
  expect(() => mimcHash([1n, r])).toThrow('MiMC 输入必须为 [0, r) 内的 BN254 域元素。');
  expect(() => mimcHash([-1n])).toThrow('MiMC 输入必须为 [0, r) 内的 BN254 域元素。');
});

test('bytes and field elements', () => {
  expect(bytesToFieldBE(new Uint8Array(32).fill(0xff))).toBe((2n ** 256n - 1n) % r);
  expect(bytesToFieldBE(new Uint8Array())).toBe(0n);
  expect(bytesToFieldBE(Uint8Array.of(1, 0))).toBe(256n);
  expect(bytesToFieldLE(Uint8Array.of(1, 0))).toBe(1n);
  expect(fieldToHex(r)).toBe('0'.repeat(64));
  expect(fieldToHex(r - 1n)).toBe(
    '30644e72e131a029b85045b68181585d2833e84879b9709143e1f593f0000000',
  );
});

describe('hashBytesToFieldWithLen', () => {
  test('is the hash of the filled-up chunks and the length', () => {
    const bytes = Uint8Array.from({ length: 40 }, (_, index) => index + 1);
    const chunks = [bytesToFieldLE(bytes.subarray(0, 31)), bytesToFieldLE(bytes.subarray(31))];
    expect(hashBytesToFieldWithLen(bytes, 120)).toBe(poseidon([...chunks, 0n, 0n, 40n]));
    expect(hashBytesToFieldWithLen(Uint8Array.of(...ab, 0), 30)).not.toBe(
      hashBytesToFieldWithLen(ab, 30),
    );
  });

  test.each([
    { maxLen: 0, message: 'maxLen 必须为正整数，收到 0。' },
    { maxLen: 1.5, message: 'maxLen 必须为正整数，收到 1.5。' },
    { maxLen: 1, message: '字节长度 2 超过定宽 1。' },
    { maxLen: 466, message: 'Poseidon 仅支持 1..16 个输入，收到 17 个。' },
  ])('refuses a width of $maxLen', ({ maxLen, message }) => {
    expect(() => hashBytesToFieldWithLen(ab, maxLen)).toThrow(message);
  });
});

test('the two numbers of a login key are its halves', () => {
  const { publicKey, ephPkHi, ephPkLo } = generateEphemeralKey();
  expect((BigInt(ephPkHi) << 128n) + BigInt(ephPkLo)).toBe(
    BigInt(`0x${Buffer.from(publicKey).toString('hex')}`),
  );
  expect(BigInt(generateSalt())).toBeLessThan(2n ** 128n);
});

test('DIDs', () => {
  const digits = '0123456789ABCDEF'.repeat(4);
  const did = 'did:zq:23456789abcdef0123456789abcdef01';
  expect(didFromSeed(`0X${digits}`)).toBe(did);
  expect(() => didFromSeed(digits.slice(0, 33))).toThrow(
    'account_seed 必须为至少 34 位十六进制串，收到长度 33。',
  );
  expect(() => didFromSeed(`g${digits}`)).toThrow('收到长度 65。');

  expect(isValidDid(did)).toBe(true);
  for (const wrong of [did.toUpperCase(), `${did}0`, did.slice(0, -1), `${did}\n`]) {
    expect(isValidDid(wrong)).toBe(false);
  }
});
