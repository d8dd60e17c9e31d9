import { expect, test, vi } from 'vitest';
import type { Did } from '@/lib/did';
import type { AccountEntry } from '@/services/account/account-list';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { didNamed } from '../../../test/did-named';
import { createLocalIdentity } from './create-local-identity';
import { canFastLocalLogin } from './fast-local-login';

const ANN: AccountEntry = { did: didNamed('aa'), method: 'google', owner: 'ann@example.com' };
const BEN: AccountEntry = { did: didNamed('bb'), method: 'wallet', owner: '0xAbC1' };
const sessionOf = ({ did }: AccountEntry) => ({ did }) as DeviceSession;

function setUp({ signedIn = null as Did | null, valid = true } = {}) {
  const sessions = new Map<string, DeviceSession>(
    [ANN, BEN].map((entry) => [entry.did, sessionOf(entry)]),
  );
  const ports = {
    listAccounts: () => [ANN, BEN, { ...ANN, did: didNamed('cc'), owner: 'away@example.com' }],
    signedInDid: () => signedIn,
    deviceSessionForDid: async (did: string) => sessions.get(did) ?? null,
    saveDeviceSession: vi.fn(async () => {}),
    storeGetAccountIK: vi.fn(async () => ({ accountIkPub: '', valid })),
  };
  return { ...ports, ...createLocalIdentity(ports) };
}

test.each<[string, AccountEntry['method'], string, AccountEntry | null]>([
  ['the account that made it', 'google', 'ann@example.com', ANN],
  ['a wallet, whatever the case of its address', 'wallet', '0xabc1', BEN],
  ['another kind of account with the same address', 'apple', 'ann@example.com', null],
  ['an account without an address', 'google', '', null],
  ['an identity whose keys are gone', 'google', 'away@example.com', null],
])('an identity on this phone is found by its owner: %s', async (_, method, owner, found) => {
  const expected = found && { did: found.did, session: sessionOf(found) };
  expect(await setUp().liveLocalIdentity(method, owner)).toEqual(expected);
});

test('a revoked identity is none, and one nobody knows about stops the sign-in', async () => {
  const revoked = setUp({ valid: false });
  expect(await revoked.liveLocalIdentity('google', 'ann@example.com')).toBeNull();
  const offline = setUp();
  offline.storeGetAccountIK.mockRejectedValue(new Error('offline'));
  await expect(offline.liveLocalIdentity('google', 'ann@example.com')).rejects.toThrow('offline');
});

test('the signed-in identity keeps its keys while another one is made', async () => {
  const { reactivateSignedInDevice, saveDeviceSession } = setUp({ signedIn: ANN.did });
  await reactivateSignedInDevice(ANN.did);
  expect(saveDeviceSession).not.toHaveBeenCalled();
  await reactivateSignedInDevice(didNamed('dd'));
  expect(saveDeviceSession).toHaveBeenCalledExactlyOnceWith(sessionOf(ANN), { strict: true });
});

test.each<[string, AccountEntry | null, string | undefined, boolean, boolean | undefined, boolean]>(
  [
    ['its keys are here', ANN, ANN.owner, true, undefined, true],
    ['nobody was here', null, ANN.owner, true, undefined, false],
    ['it was made with Apple', { ...ANN, method: 'apple' }, ANN.owner, true, undefined, false],
    ['the case differs', ANN, 'Ann@example.com', true, undefined, false],
    ['neither has an address', { ...ANN, owner: undefined }, undefined, true, undefined, false],
    ['its keys are gone', ANN, ANN.owner, false, undefined, false],
    ['it is signed in', ANN, ANN.owner, true, true, false],
  ],
)('the last identity may go on when %s', (_, local, email, hasKeys, isSignedIn, may) => {
  expect(canFastLocalLogin(local, email, hasKeys, isSignedIn)).toBe(may);
});
