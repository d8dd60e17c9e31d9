import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { ServiceError } from '@/services/http/service-error';
import type { AccountSettings } from './account-settings-requests';
import {
  createAccountSettings,
  openSettingsBlob,
  sealSettingsBlob,
} from './create-account-settings';

const ME = canonicalDid('00112233445566778899aabbccddeeff');
const KEY = new Uint8Array(32).fill(1);
const OTHER_KEY = new Uint8Array(32).fill(2);

function setUp(held?: Partial<AccountSettings>, key: Uint8Array | null = KEY) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const base = { settingsEnc: '', notifyOn: true, version: 0, updatedAt: 0 };
  const store = { held: held && { ...base, ...held } };
  const putAppSettings = vi.fn(async (next: AccountSettings) => {
    store.held = next;
    return { version: next.version };
  });
  const settings = createAccountSettings({
    getAppSettings: async () =>
      store.held ? { found: true, settings: store.held } : { found: false, settings: null },
    putAppSettings,
    loadRemarkPdk: async () => key,
  });
  return { ...settings, store, putAppSettings };
}

test('what one part writes stays when another one writes', async () => {
  const { updateAccountSettings, readAccountSettings, store } = setUp();
  await Promise.all([
    updateAccountSettings(ME, ({ blob }) => ({ blob: { ...blob, notify: 1 } })),
    updateAccountSettings(ME, ({ blob }) => ({
      blob: { ...blob, wallet: 2 },
      plaintext: { notifyOn: false },
    })),
    updateAccountSettings(ME, () => undefined),
  ]);
  expect(store.held).toMatchObject({ notifyOn: false, version: 2 });
  expect((await readAccountSettings(ME)).blob).toEqual({ notify: 1, wallet: 2 });
});

test.each([
  ['another key', sealSettingsBlob(OTHER_KEY, { notify: 1 }), KEY],
  ['no key', sealSettingsBlob(KEY, { notify: 1 }), null],
  ['damage', 'AAAA', KEY],
])('a blob that can not be opened for %s is never overwritten', async (_, settingsEnc, key) => {
  const { updateAccountSettings, store } = setUp({ settingsEnc }, key);
  await expect(updateAccountSettings(ME, () => ({ blob: {} }))).rejects.toThrow('unreadable');
  const state = await updateAccountSettings(ME, () => ({ plaintext: { notifyDm: false } }));
  expect(state).toMatchObject({ blob: null, canEncrypt: false });
  expect(store.held).toMatchObject({ settingsEnc, notifyDm: false, version: 1 });
});

test('another device was quicker: the change is made again on what it wrote, once', async () => {
  const { updateAccountSettings, store, putAppSettings } = setUp({ version: 1 });
  const stale = new ServiceError('ERR_STALE_VERSION', '', 412);
  putAppSettings.mockImplementationOnce(async () => {
    store.held = { settingsEnc: '', notifyOn: false, version: 5, updatedAt: 0 };
    throw stale;
  });
  await updateAccountSettings(ME, ({ wire }) => ({ plaintext: { notifyDm: wire.notifyOn } }));
  expect(store.held).toMatchObject({ notifyOn: false, notifyDm: false, version: 6 });

  putAppSettings.mockRejectedValue(stale);
  await expect(updateAccountSettings(ME, () => ({ blob: {} }))).rejects.toBe(stale);
});

test('nothing is written for an identity that has left', async () => {
  const { updateAccountSettings, putAppSettings } = setUp();
  let isActive = true;
  const change = () => {
    isActive = false;
    return { blob: {} };
  };
  await expect(updateAccountSettings(ME, change, () => isActive)).rejects.toThrow('cancelled');
  expect(putAppSettings).not.toHaveBeenCalled();
});

test.each(['[1]', 'null', '7'])('%s is no blob', (text) => {
  expect(openSettingsBlob(KEY, sealSettingsBlob(KEY, JSON.parse(text)))).toBeNull();
});
