import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { createWalletIdentity } from './create-wallet-identity';

const DID = canonicalDid('Ab'.repeat(16));
const KEY = `wallet.identity.v1.${'ab'.repeat(16)}`;

const wire = { settingsEnc: '', notifyOn: true, version: 0, updatedAt: 0 };

function setUp({
  cached = '',
  blob = {} as Record<string, unknown> | null,
  canEncrypt = true,
} = {}) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const kv = new Map<string, unknown>(cached ? [[KEY, { creationChain: cached }]] : []);
  const settings = { blob };
  const ports = {
    kvGet: async (key: string) => kv.get(key) ?? null,
    kvSet: vi.fn(async (key: string, value: unknown) => void kv.set(key, value)),
    kvRemove: async (key: string) => void kv.delete(key),
    updateAccountSettings: vi.fn<
      Parameters<typeof createWalletIdentity>[0]['updateAccountSettings']
    >(async (_, update) => {
      const state = { wire, blob: settings.blob, canEncrypt };
      settings.blob = update(state)?.blob ?? settings.blob;
      return state;
    }),
  };
  const identity = createWalletIdentity(ports);
  const seen: string[] = [];
  const sync = (known?: 'ETH' | 'BSC', isActive = () => true) =>
    identity.syncWalletCreationChain(DID, known, (chain) => seen.push(chain), isActive);
  return { ...identity, ...ports, kv, settings, seen, sync };
}

test('tells the other devices of a new identity', async () => {
  const { recordWalletCreationChain, loadWalletCreationChain, settings } = setUp({
    blob: { notify: 1 },
  });
  await recordWalletCreationChain(DID, 'BSC');
  expect(await loadWalletCreationChain(DID)).toBe('BSC');
  const walletIdentity = { version: 1, creationChain: 'BSC' };
  await expect.poll(() => settings.blob).toEqual({ notify: 1, walletIdentity });
});

test.each([
  ['learns the chain from another device', '', ['BSC']],
  ['believes the others more than itself', 'ETH', ['ETH', 'BSC']],
])('%s', async (_, cached, expected) => {
  const walletIdentity = { version: 1, creationChain: 'BSC' };
  const { sync, seen, kv } = setUp({ cached, blob: { walletIdentity } });
  await sync();
  expect(seen).toEqual(expected);
  expect(kv.get(KEY)).toEqual({ creationChain: 'BSC' });
});

test.each([
  [{ blob: null }, 'Wallet identity settings cannot be decrypted'],
  [
    { blob: { walletIdentity: { version: 2, creationChain: 'ETH' } } },
    'Unsupported wallet identity settings',
  ],
  [{ canEncrypt: false }, 'Wallet identity encryption key not ready'],
])('with %j it keeps what it knows', async (state, message) => {
  const { sync, seen, settings } = setUp(state);
  const { blob } = settings;
  await expect(sync('ETH')).rejects.toThrow(message);
  expect(seen).toEqual(['ETH']);
  expect(settings.blob).toBe(blob);
});

test('an identity that is cleared stays cleared', async () => {
  const { sync, seen, kv, clearWalletIdentity, updateAccountSettings } = setUp();
  updateAccountSettings.mockImplementation(async (_, update) => {
    const blob = { walletIdentity: { version: 1, creationChain: 'BSC' } };
    const state = { wire, blob, canEncrypt: true };
    update(state);
    await clearWalletIdentity(DID);
    return state;
  });
  await sync('ETH');
  expect(seen).toEqual(['ETH']);
  expect(kv.size).toBe(0);

  await sync('ETH', () => false);
  expect(updateAccountSettings).toHaveBeenCalledOnce();
});

test('a write that fails reaches whoever asked, and holds up nobody', async () => {
  const { kvSet, rememberWalletCreationChain, loadWalletCreationChain } = setUp();
  await expect(rememberWalletCreationChain(DID, 'eth')).rejects.toThrow('Invalid wallet');
  kvSet.mockRejectedValueOnce(new Error('disk full'));
  const failed = rememberWalletCreationChain(DID, 'ETH');
  const written = rememberWalletCreationChain(DID, 'BSC');
  await expect(failed).rejects.toThrow('disk full');
  await written;
  expect(await loadWalletCreationChain(DID)).toBe('BSC');
});
