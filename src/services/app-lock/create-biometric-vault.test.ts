import { expect, test, vi } from 'vitest';
import type { BiometricKind, LocalAuth } from '@/platform/local-auth';
import type { SecureStore } from '@/platform/storage/secure-store';
import { createBiometricVault } from './create-biometric-vault';

vi.spyOn(console, 'warn').mockReturnValue();
vi.spyOn(console, 'info').mockReturnValue();

const fails = (message: string) => async () => {
  throw new Error(message);
};

function setUp({
  auth = {} as Partial<LocalAuth> | null,
  store = {} as Partial<SecureStore> | null,
  useSystemBiometrics = false,
} = {}) {
  const localAuth: LocalAuth | null = auth && {
    supportedKinds: async () => ['face', 'fingerprint'],
    isEnrolled: async () => true,
    authenticate: async () => null,
    ...auth,
  };
  const secureStore: SecureStore | null = store && {
    getItem: async () => 'token',
    setItem: async () => {},
    removeItem: async () => {},
    canUseBiometrics: () => true,
    ...store,
  };
  return createBiometricVault({ pinLength: 6, useSystemBiometrics, localAuth, secureStore });
}

const kinds = (...list: BiometricKind[]) => ({ supportedKinds: async () => list });
const noProtection = { canUseBiometrics: () => false };

test.each([
  ['all is there', {}, 'available'],
  ['the phone has no such thing', { auth: null }, 'unavailable'],
  ['it has no sensor', { auth: kinds() }, 'unsupported'],
  ['nobody is enrolled', { auth: { isEnrolled: async () => false } }, 'unavailable'],
  ['the question fails', { auth: { isEnrolled: fails('x') } }, 'unavailable'],
  ['entries have no protection', { store: noProtection }, 'unavailable'],
  ['they need none', { store: noProtection, useSystemBiometrics: true }, 'available'],
])('when %s', async (_, parts, availability) => {
  expect(await setUp(parts).biometricAvailability()).toBe(availability);
});

test.each([
  [kinds('face'), 'face'],
  [kinds('face', 'fingerprint'), 'fingerprint'],
  [{ ...kinds('face'), isEnrolled: fails('x') }, 'fingerprint'],
  [null, 'fingerprint'],
])('prefers a kind (%#)', async (auth, kind) => {
  expect(await setUp({ auth }).preferredBioKind()).toBe(kind);
});

test.each([
  [async () => null, 'ok'],
  [async () => 'user_fallback', 'cancelled'],
  [async () => 'not_enrolled', 'unsupported'],
  [async () => 'lockout', 'failed'],
  [fails('x'), 'failed'],
])('asks the system (%#)', async (authenticate, result) => {
  expect(await setUp({ auth: { authenticate } }).authenticateBiometric('prompt', 'no')).toBe(
    result,
  );
});

test.each([
  ['User canceled the operation', 'cancelled'],
  ['No biometrics: not enrolled', 'unsupported'],
  ['ERROR_HW_UNAVAILABLE', 'unsupported'],
  ['Not available', 'unsupported'],
  ['disk full', 'failed'],
])('a token refused with "%s" is %s', async (message, result) => {
  expect(await setUp({ store: { setItem: fails(message) } }).armBiometric('t', 'p')).toBe(result);
});

test('no failure of the key store gets out', async () => {
  const failing = { getItem: fails('cancel'), removeItem: fails('x') };
  for (const store of [failing, null]) {
    const vault = setUp({ store });
    expect(await vault.readBiometricToken('prompt')).toBeUndefined();
    await vault.disarmBiometric();
  }
  expect(await setUp({ store: null }).armBiometric('token', 'prompt')).toBe('unsupported');
});
