import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { decodePairData, encodePairAppData, type PairIdentity } from './pair-app-data';
import { createPairSessionManager, requestsRecoveryKey } from './pair-session';

const NOW = 1_700_000_000_000;
const DID = canonicalDid('00112233445566778899aabbccddeeff');
const WALLET = `0x${'aB'.repeat(20)}`;

const manager = createPairSessionManager(() => 'Android 14 · M2101');

test('a code can be read back until it expires', () => {
  const { offer, qr } = manager.createPairSession(NOW, 'ab'.repeat(16));
  expect(offer).toMatchObject({ deviceId: 'ab'.repeat(16), expiry: NOW + 120_000 });
  expect(offer).not.toHaveProperty('label');
  expect(qr.endsWith('"label":"Android 14 · M2101"}')).toBe(true);

  const read = manager.parseAndVerifyOffer(qr, offer.expiry);
  expect(read).toEqual({ ...offer, label: 'Android 14 · M2101' });
  expect(manager.parseAndVerifyOffer(qr, offer.expiry + 1)).toBeNull();
  expect(requestsRecoveryKey(offer)).toBe(true);
  expect(manager.createPairSession(NOW, 'AB'.repeat(16)).offer.deviceId).not.toMatch(/^(ab)+$/i);
});

test.each([
  ['no JSON', () => '{'],
  ['nothing', () => 'null'],
  ['a version that is a number', (offer: object) => JSON.stringify({ ...offer, v: 1 })],
  ['no channel', (offer: object) => JSON.stringify({ ...offer, channelId: '' })],
  ['a changed field', (offer: object) => JSON.stringify({ ...offer, pairEphPub: '00' })],
])('a code is refused: %s', (_case, change) => {
  const { offer } = manager.createPairSession(NOW);
  expect(manager.parseAndVerifyOffer(change(offer), NOW)).toBeNull();
});

test('a code may come from a device with the wrong date, but nobody can print one', () => {
  const after = (days: number) => manager.createPairSession(NOW + days * 86_400_000).qr;
  expect(manager.parseAndVerifyOffer(after(1), NOW)).not.toBeNull();
  expect(manager.parseAndVerifyOffer(after(7), NOW)).toBeNull();
});

test('the label of a code is text, whatever it says', () => {
  const { offer } = manager.createPairSession(NOW);
  const labelled = (label: unknown) =>
    manager.parseAndVerifyOffer(JSON.stringify({ ...offer, label }), NOW)?.label;
  expect([labelled({ a: 1 }), labelled('Pixel')]).toEqual([undefined, 'Pixel']);
  expect(labelled('x'.repeat(5000))?.length).toBeLessThan(100);
});

test('a request for the data key counts only as the new device has signed it', () => {
  const { offer } = manager.createPairSession(NOW);
  const asked = (recoveryKeyRequest?: string) => () =>
    requestsRecoveryKey({ ...offer, recoveryKeyRequest });
  expect(asked()()).toBe(false);
  expect(asked(offer.recoveryKeyRequest?.toUpperCase())).toThrow('配对恢复请求验证失败');
  expect(asked('0'.repeat(128))).toThrow('配对恢复请求验证失败');
});

test('facts of an identity travel as text', () => {
  const facts: PairIdentity = { method: 'wallet', owner: WALLET, creationChain: 'BSC' };
  const recoveryKey = { pdk: 'a'.repeat(64), signature: 'b'.repeat(128) };
  const text = encodePairAppData(DID, facts, recoveryKey);
  expect(text).toBe(
    JSON.stringify({
      v: 1,
      did: DID,
      method: 'wallet',
      owner: WALLET,
      creationChain: 'BSC',
      recoveryKey,
    }),
  );
  expect(decodePairData(text, DID)).toEqual({
    identity: facts,
    recoveryKey,
  });
  expect(decodePairData(undefined, DID)).toEqual({ identity: null });
  expect(() => encodePairAppData(DID, { method: 'wallet' })).toThrow('扫码身份资料钱包地址无效');
});

test.each([
  ['no object', [], '扫码身份资料格式无效'],
  ['another version', { v: '1' }, '扫码身份资料版本或 DID 不匹配'],
  ['another identity', { did: DID.replace('00', '01') }, '扫码身份资料版本或 DID 不匹配'],
  ['an unknown method', { method: 'restore' }, '扫码身份资料登录方式无效'],
  ['an owner of blanks', { owner: '  ' }, '扫码身份资料 owner 无效'],
  ['an endless owner', { owner: `a@b.${'c'.repeat(317)}` }, '扫码身份资料 owner 无效'],
  ['a wallet at Google', { walletId: 'okx' }, '扫码身份资料字段与登录方式不匹配'],
  ['an owner without address', { owner: 'a@b' }, '扫码身份资料邮箱无效'],
  [
    'an unknown wallet',
    { method: 'wallet', owner: WALLET, walletId: 'x' },
    '扫码身份资料钱包类型无效',
  ],
  [
    'an unknown chain',
    { method: 'wallet', owner: WALLET, creationChain: 'eth' },
    '扫码身份资料创建链无效',
  ],
  ['half a data key', { recoveryKey: { pdk: 'a'.repeat(64) } }, '配对恢复凭据格式无效'],
])('facts are refused: %s', (_case, change, message) => {
  const data = Array.isArray(change) ? change : { v: 1, did: DID, method: 'google', ...change };
  expect(() => decodePairData(JSON.stringify(data), DID)).toThrow(message);
});
