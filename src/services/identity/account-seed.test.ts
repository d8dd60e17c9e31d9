import { expect, test } from 'vitest';
import { accountSeedOidc, accountSeedWallet, thresholdIndexOidc } from './account-seed';
import { WALLET_MAX_EPOCH, walletLoginMessage } from './wallet-login-message';
import { buildProveInput, prepareZkMaterial } from './zk-material';

const AUDIENCES = ['com.orvantel.quenda', 'com.orvantel.quenda.services'] as const;

test.each([
  ['apple', 1],
  ['google', 2],
] as const)('with %s, both audiences of the app make identities: %i', (kind, count) => {
  const seeds = AUDIENCES.map((aud) => accountSeedOidc(kind, 'somebody', aud, 'issuer', 7n));
  const indexes = AUDIENCES.map((aud) =>
    String(thresholdIndexOidc(kind, 'somebody', aud, 'issuer')),
  );
  expect(new Set(seeds).size).toBe(count);
  expect(new Set(indexes).size).toBe(count);
});

test('the longest subject has 330 bytes', () => {
  const seedOf = (sub: string) => accountSeedOidc('google', sub, 'aud', 'iss', 7n);
  expect(seedOf('é'.repeat(165))).not.toBe(seedOf('é'.repeat(164)));
  expect(() => seedOf('a'.repeat(331))).toThrow(expect.objectContaining({ code: 'INVALID_INPUT' }));
});

test('the spelling of a wallet address makes no other identity', () => {
  const body = 'ab01'.repeat(10);
  const seeds = [body, `0x${body}`, `0X${body.toUpperCase()}`].map((a) => accountSeedWallet(a, 7n));
  expect(new Set(seeds).size).toBe(1);
});

test('every sign-in has material of its own', () => {
  const [one, other] = [prepareZkMaterial(), prepareZkMaterial()];
  for (const part of ['randomness', 'salt', 'nonce'] as const) {
    expect(one[part]).not.toBe(other[part]);
  }
  expect(buildProveInput(one, 'token')).toMatchObject({
    jwt: 'token',
    kind: 'google',
    maxEpoch: 142,
  });
});

test('the text that a wallet signs to log in', () => {
  const key = new Uint8Array(32).fill(0xab);
  expect(walletLoginMessage(key, WALLET_MAX_EPOCH)).toBe(
    'Use this signature to verify the core process of creating a DID identity for your wallet address.\n' +
      `\neph_pk:${'ab'.repeat(32)}\nmax_epoch:0000000142`,
  );
  expect(walletLoginMessage(key, 9_999_999_999)).toMatch(/9999999999$/);
  for (const epoch of [10_000_000_000, -1, 1.5]) {
    expect(() => walletLoginMessage(key, epoch)).toThrow('max_epoch must be an integer');
  }
  expect(() => walletLoginMessage(key.subarray(1), 1)).toThrow('eph_pk must be 32 bytes');
});
