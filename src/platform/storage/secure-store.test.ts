import { expect, test } from 'vitest';
import { secureStore } from './secure-store';

if (!secureStore) throw new Error('There should be a secure store.');
const { getItem, setItem, removeItem, canUseBiometrics } = secureStore;

test('keeps long texts as they are', async () => {
  const text = '\uFEFF今天 🙂'.repeat(50_000);
  await setItem('dr.session.v1.0f', text);
  expect(await getItem('dr.session.v1.0f')).toBe(text);
  expect(await getItem('dr.session.v1.00')).toBeNull();
});

test('keeps the entries of services apart', async () => {
  const vault = { service: 'vault' };
  await Promise.all([setItem('key', 'plain'), setItem('key', 'in the vault', vault)]);
  await removeItem('key');
  expect(await getItem('key')).toBeNull();
  expect(await getItem('key', vault)).toBe('in the vault');
});

test('refuses entries that it could not protect by a biometric check', async () => {
  const options = { biometricPrompt: 'Unlock' };
  expect(canUseBiometrics()).toBe(false);
  await expect(setItem('token', 'text', options)).rejects.toThrow('not available');
  await expect(getItem('token', options)).rejects.toThrow('not available');
  await removeItem('token', options);
});
