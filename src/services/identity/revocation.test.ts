import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { CodedError, messageOf } from '@/lib/errors';
import { generateAccountIk } from '@/services/crypto';
import { walletDid } from './credential';
import { createRevocation, type RevocationPorts } from './revocation';

const WALLET = {
  kind: 'wallet' as const,
  address: `0x${'ab'.repeat(20)}`,
  web3SignChallenge: async () => new Uint8Array(65),
};
const DID = walletDid(WALLET.address, '42');
const PAUSES = [[500], [1000], [2000]];

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

function setUp() {
  const ik = generateAccountIk();
  const recover = vi.fn(async () => ({ ik, salt: '42', index: 'index', gating: {} as never }));
  const ports = {
    recoverOidcIdentity: recover,
    recoverWalletIdentity: recover,
    storeGetAccountIK: vi.fn(async () => ({ accountIkPub: 'key', valid: true })),
    storeRevokeDID: vi.fn<RevocationPorts['storeRevokeDID']>(async () => ({})),
    storeDeleteBackup: vi.fn(async () => true),
    putPasswordHint: vi.fn(async () => ({ storedAt: 1 })),
    releaseUsername: vi.fn<RevocationPorts['releaseUsername']>(async () => ({ ok: true })),
    revokeDeviceWithIk: vi.fn(async () => {}),
    notifyRemoval: vi.fn<RevocationPorts['notifyRemoval']>(async () => {}),
    serverTimeNow: () => 1_700_000_000_000,
    t: (text: string) => text,
    sleep: vi.fn(async () => {}),
  };
  return { ik, recover, ports, ...createRevocation(ports) };
}

test('the backup is removed again and again, the name given back if possible', async () => {
  const { ik, ports, revokeDid } = setUp();
  const offline = new Error('offline');
  ports.storeDeleteBackup.mockRejectedValueOnce(offline).mockRejectedValueOnce(offline);
  ports.putPasswordHint.mockRejectedValueOnce(offline);
  ports.releaseUsername.mockRejectedValue(offline);
  await revokeDid(WALLET, DID);
  expect(ports.sleep.mock.calls).toEqual(PAUSES);
  expect(ik.secretKey.every((byte) => byte === 0)).toBe(true);
});

test('a revocation that could not be finished is taken up where it ended', async () => {
  const { ports, revokeDid } = setUp();
  ports.storeGetAccountIK.mockRejectedValueOnce(new Error('no answer'));
  ports.storeDeleteBackup.mockRejectedValue(new Error('offline'));
  const unfinished = '清理云端备份失败，请检查网络后重试注销';
  await expect(revokeDid(WALLET, DID)).rejects.toThrow(unfinished);
  expect(ports.storeRevokeDID).toHaveBeenCalledOnce();
  expect(ports.releaseUsername).toHaveBeenCalledOnce();

  ports.storeGetAccountIK.mockResolvedValue({ accountIkPub: 'key', valid: false });
  ports.storeDeleteBackup.mockResolvedValue(true);
  await revokeDid(WALLET, DID);
  expect(ports.storeRevokeDID).toHaveBeenCalledOnce();
});

test('a revocation that got as far as the backup ends without it', async () => {
  const { recover, ports, revokeDid } = setUp();
  const nothing = new CodedError('ERR_NOTHING_KEPT', 'no backup');
  recover.mockRejectedValue(nothing);
  await expect(revokeDid(WALLET, DID)).rejects.toBe(nothing);
  expect(ports.releaseUsername).not.toHaveBeenCalled();

  ports.storeGetAccountIK.mockResolvedValue({ accountIkPub: 'key', valid: false });
  await revokeDid(WALLET, DID);
  expect(ports.releaseUsername).toHaveBeenCalledOnce();
});

test('the backup of a newer identity stays when an older one ends', async () => {
  const { ports, revokeDid } = setUp();
  const older = walletDid(WALLET.address, '41');
  await expect(revokeDid(WALLET, older)).rejects.toThrow('你选择的账号不属于此身份');
  ports.storeGetAccountIK.mockResolvedValue({ accountIkPub: 'key', valid: false });
  await revokeDid(WALLET, older);
  expect(ports.storeRevokeDID).not.toHaveBeenCalled();
  expect(ports.storeDeleteBackup).not.toHaveBeenCalled();
});

test.each<[string, RevocationPorts['notifyRemoval']]>([
  ['is told', (_did, remove) => remove()],
  ["can't be told", () => Promise.reject(new Error('offline'))],
  ['is told in vain', () => new Promise(() => {})],
])('a device that %s is removed once, and a refusal is no success', async (_case, notify) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { ports, revokeDevice } = setUp();
  ports.notifyRemoval.mockImplementation(notify);
  const remove = async () => {
    const removed = revokeDevice(WALLET, DID, 'signer').then(() => 'removed', messageOf);
    await vi.runAllTimersAsync();
    return removed;
  };
  expect(await remove()).toBe('removed');
  expect(ports.revokeDeviceWithIk).toHaveBeenCalledOnce();
  ports.revokeDeviceWithIk.mockRejectedValue(new Error('refused'));
  expect(await remove()).toBe('refused');
});
