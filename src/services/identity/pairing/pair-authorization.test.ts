import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import {
  generateAccountIk,
  generateSignerKey,
  type KeyPair,
  signGrant,
  verifyGrant,
} from '@/services/crypto';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { walletDid } from '@/services/identity/credential';
import { toHex } from '@/services/store/bytes';
import { createPairAuthorization } from './pair-authorization';
import { createPairSessionManager, type PairQrOffer } from './pair-session';

const ADDRESS = `0x${'Ab'.repeat(20)}`;
const SALT = '42';
const DID = walletDid(ADDRESS, SALT);
const WALLET = { address: ADDRESS, web3SignChallenge: async () => new Uint8Array(65) };

type PairPorts = Parameters<typeof createPairAuthorization>[0];

/** A phone that belongs to the identity, a new phone, and a store that knows the account key. */
function setUp() {
  const accountIk = generateAccountIk();
  const account = { accountIkPub: toHex(accountIk.publicKey), valid: true };
  const opened: KeyPair[] = [];
  const recover = async () => {
    const ik = { ...accountIk, secretKey: accountIk.secretKey.slice() };
    opened.push(ik);
    return { ik, salt: SALT, index: '', gating: {} as never };
  };
  const ports = {
    deviceLabel: () => 'Phone',
    deviceFormFactor: () => 'DEVICE_FORM_FACTOR_PHONE',
    installTagB64: async () => 'tag',
    storeGetAccountIK: async () => account,
    recoverSuspendedDevice: vi.fn<PairPorts['recoverSuspendedDevice']>(async () => null),
    publishDevice: vi.fn<PairPorts['publishDevice']>(async () => true),
    recoverOidcIdentity: recover,
    recoverWalletIdentity: recover,
    cacheRemarkPdk: async () => {},
    storeRemarkPdk: vi.fn<PairPorts['storeRemarkPdk']>(async () => {}),
    syncWalletCreationChain: vi.fn<PairPorts['syncWalletCreationChain']>(
      async (_did, _known, onChain) => onChain('BSC'),
    ),
  };
  const { endorseDeviceWallet, acceptPairGrant } = createPairAuthorization(ports);
  const newPhone = createPairSessionManager(() => 'New phone');
  const { offer } = newPhone.createPairSession(Date.now());
  const pending = newPhone.getPendingPair();
  if (!pending) throw new Error('the new phone has no keys');

  const endorse = (shown: PairQrOffer, did = DID) =>
    endorseDeviceWallet(WALLET, did, shown, { walletId: 'okx', creationChain: 'ETH' });
  /**
   * Lets the old phone approve the offer `scanned`, and the new phone, which has made the offer
   * `own`, accept the answer.
   */
  const pair = async ({ scanned = offer, own = offer, checkCurrent = () => {} } = {}) =>
    acceptPairGrant(own, await endorse(scanned), pending, checkCurrent);
  return { accountIk, account, ports, opened, offer, pending, endorse, pair };
}

const withoutRequest = ({ recoveryKeyRequest: _, ...offer }: PairQrOffer): PairQrOffer => offer;

test('a new device gets its place, the account data key and the facts of the identity', async () => {
  const { account, ports, opened, pending, pair } = setUp();
  const { did, session, identity } = await pair();

  expect(did).toBe(DID);
  expect(identity).toEqual({
    method: 'wallet',
    owner: ADDRESS,
    walletId: 'okx',
    creationChain: 'BSC',
  });
  expect(session).toMatchObject({ did: DID, deviceId: pending.deviceId });
  expect(verifyGrant(session.grant, account.accountIkPub)).toBe(true);
  expect(ports.publishDevice.mock.lastCall?.[1]).toMatchObject({ deviceLabel: 'Phone' });
  expect(ports.storeRemarkPdk.mock.lastCall).toEqual([
    DID,
    expect.stringMatching(/^[0-9a-f]{64}$/),
  ]);
  expect(opened[0]?.secretKey.every((byte) => byte === 0)).toBe(true);
});

test('a chain that cannot be looked up stays as it is known', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { ports, pair } = setUp();
  ports.syncWalletCreationChain.mockRejectedValue(new Error('offline'));
  expect((await pair()).identity).toMatchObject({ creationChain: 'ETH' });
});

type SetUp = ReturnType<typeof setUp>;

test.each<[string, (phones: SetUp) => Parameters<SetUp['pair']>[0], string]>([
  [
    'the store knows no account key',
    ({ account }) => Object.assign(account, { accountIkPub: '', valid: false }) && {},
    'store 未返回 account-IK,无法核对 controller',
  ],
  [
    'the identity is revoked',
    ({ account }) => Object.assign(account, { valid: false }) && {},
    '该 DID 已注销/失效,拒绝入网',
  ],
  [
    'another account key has signed',
    ({ account }) => Object.assign(account, { accountIkPub: '00'.repeat(32) }) && {},
    'account-IK 与 store 不一致(疑似伪造授权),已拒绝入网',
  ],
  [
    'the grant is for another signer',
    ({ offer }) => ({
      scanned: { ...withoutRequest(offer), signerPub: toHex(generateSignerKey().publicKey) },
    }),
    '扫码授权证书与本次设备或 DID 不匹配',
  ],
  [
    'a data key comes that nobody asked for',
    ({ offer }) => ({ own: withoutRequest(offer) }),
    '配对恢复凭据验证失败',
  ],
])('is refused before anything is published: %s', async (_case, spoil, message) => {
  const phones = setUp();
  await expect(phones.pair(spoil(phones))).rejects.toThrow(message);
  expect(phones.ports.publishDevice).not.toHaveBeenCalled();
  expect(phones.ports.storeRemarkPdk).not.toHaveBeenCalled();
});

test('the old phone signs only for the identity that the sign-in belongs to', async () => {
  const { opened, offer, endorse } = setUp();
  const refused = '重认证身份与当前 DID 不一致，拒绝扫码授权';
  await expect(endorse(offer, canonicalDid('0'.repeat(32)))).rejects.toThrow(refused);
  expect(opened[0]?.secretKey.every((byte) => byte === 0)).toBe(true);
});

test('an unpublished device is tried again later, unless it was given the data key', async () => {
  const { ports, offer, pair } = setUp();
  ports.publishDevice.mockResolvedValue(false);
  await expect(pair()).rejects.toThrow('设备登记未完成，请重试扫码授权');
  expect(ports.storeRemarkPdk).not.toHaveBeenCalled();

  const bare = withoutRequest(offer);
  await expect(pair({ scanned: bare, own: bare })).resolves.toMatchObject({ did: DID });
});

test('a code that was replaced meanwhile publishes nothing', async () => {
  const { ports, pair } = setUp();
  const checkCurrent = vi
    .fn()
    .mockReturnValueOnce(undefined)
    .mockImplementation(() => {
      throw new Error('二维码已失效，点击刷新');
    });
  await expect(pair({ checkCurrent })).rejects.toThrow('二维码已失效，点击刷新');
  expect(ports.publishDevice).not.toHaveBeenCalled();
});

test('a device that signed out here comes back as it was, if the account key let it in', async () => {
  const { accountIk, ports, pair } = setUp();
  const suspended = aDeviceSession(DID);
  ports.recoverSuspendedDevice.mockResolvedValue(suspended);
  await expect(pair()).rejects.toThrow('原设备的授权或密钥无法核实，请重试扫码授权');

  suspended.grant = signGrant(accountIk, suspended.signerPub, DID);
  expect((await pair()).session).toBe(suspended);
  expect(ports.publishDevice).not.toHaveBeenCalled();
  expect(ports.storeRemarkPdk).toHaveBeenCalledOnce();
});
