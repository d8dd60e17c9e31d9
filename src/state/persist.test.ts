import { expect, test } from 'vitest';
import { keyValue } from '@/platform/storage/key-value';
import {
  getInstallDeviceId,
  isWalletId,
  kvGet,
  kvKeysWithPrefix,
  kvRemove,
  kvRemoveMany,
  kvSet,
  secureGet,
  secureRemove,
  secureSet,
} from './persist';

test('keeps JSON values; what was never stored, emptied or cleared reads as null', async () => {
  await kvSet('chat.text', 'text');
  await kvSet('chat.list', [{ n: 1 }]);
  await kvSet('chat.cleared', null);
  await keyValue.setItem('other.empty', '');

  const keys = ['chat.text', 'chat.list', 'chat.cleared', 'other.empty', 'never'];
  expect(await Promise.all(keys.map(kvGet))).toEqual(['text', [{ n: 1 }], null, null, null]);
  expect(await keyValue.getItem('chat.text')).toBe('"text"');
  expect((await kvKeysWithPrefix('chat.')).sort()).toEqual(keys.slice(0, 3).sort());

  await kvRemove('chat.text');
  await kvRemoveMany(['chat.cleared']);
  expect(await kvKeysWithPrefix('chat.')).toEqual(['chat.list']);
});

test('a damaged value fails its reading', async () => {
  await keyValue.setItem('damaged', '{');
  await expect(kvGet('damaged')).rejects.toThrow(SyntaxError);
});

test.each([
  { stored: 'nothing', text: null },
  { stored: 'an upper-case id', text: `"${'AB'.repeat(16)}"` },
  { stored: 'damaged text', text: '"0f' },
])('with $stored, callers at once get the one new install id', async ({ text }) => {
  await keyValue.removeItem('install.device_id.v1');
  if (text) await keyValue.setItem('install.device_id.v1', text);
  const [first, second] = await Promise.all([getInstallDeviceId(), getInstallDeviceId()]);
  expect(first).toMatch(/^[0-9a-f]{32}$/);
  expect(second).toBe(first);
  expect(await getInstallDeviceId()).toBe(first);
  expect(await kvGet('install.device_id.v1')).toBe(first);
});

test('keeps secrets out of the plain store', async () => {
  await secureSet('sqlcipher.key.0f', 'secret');
  expect(await secureGet('sqlcipher.key.0f')).toBe('secret');
  expect(await keyValue.keys()).not.toContain('sqlcipher.key.0f');
  await secureRemove('sqlcipher.key.0f');
  expect(await secureGet('sqlcipher.key.0f')).toBeNull();
});

test('knows the wallets by their exact ids', () => {
  const ids = ['metamask', 'okx', 'trust', 'coinbase', 'MetaMask', 'walletconnect', null];
  expect(ids.filter(isWalletId)).toEqual(['metamask', 'okx', 'trust', 'coinbase']);
});
