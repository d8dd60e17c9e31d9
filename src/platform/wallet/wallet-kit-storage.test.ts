import { expect, test } from 'vitest';
import type { KeyValueStore } from '@/platform/storage/key-value';
import { createWalletKitStorage } from './wallet-kit-storage';

test('gives back what was kept, and bears what others have kept', async () => {
  const texts = new Map([['plain', 'no JSON {']]);
  const storage = createWalletKitStorage({
    getItem: async (key) => texts.get(key) ?? null,
    setItem: async (key, text) => void texts.set(key, text),
    removeItem: async (key) => void texts.delete(key),
    keys: async () => [...texts.keys()],
  } as KeyValueStore);

  const values = { number: 5, digits: '5', list: [{ a: null }] };
  for (const [key, value] of Object.entries(values)) await storage.setItem(key, value);
  const entries = await storage.getEntries();
  expect(Object.fromEntries(entries)).toEqual({ plain: 'no JSON {', ...values });
  await storage.removeItem('list');
  expect(await storage.getItem('list')).toBeUndefined();
});
