import { expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import type { SettingsState } from '@/services/account/account-settings';
import { createNotifyPrefs } from './create-notify-prefs';
import { DEFAULT_NOTIFY_PREFS, prefsFromBlob, shouldNotify } from './notify-rules';

const ANN = canonicalDid('a'.repeat(32));
const BEN = canonicalDid('b'.repeat(32));
const copyOf = (did: Did) => `notify.prefs.v1.${did.slice(7)}`;
const { categories } = DEFAULT_NOTIFY_PREFS;

/** `state` replaces parts of the simulated account settings. */
function setUp(state: Partial<SettingsState> = {}) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const identity = { did: ANN as Did | null, generation: 1 };
  const account: SettingsState = {
    wire: { settingsEnc: '', notifyOn: true, version: 3, updatedAt: 0 },
    blob: {},
    canEncrypt: true,
    ...state,
  };
  const stored = new Map<string, unknown>();
  const tellPhone = vi.fn(async (_: boolean) => {});
  const gate = { open: Promise.resolve() };
  const prefs = createNotifyPrefs({
    settings: {
      async readAccountSettings() {
        await gate.open;
        return structuredClone(account);
      },
      async updateAccountSettings(_did, updater, isActive = () => true) {
        await gate.open;
        if (!isActive()) throw new Error('identity changed');
        const change = updater(structuredClone(account));
        Object.assign(account.wire, change?.plaintext, { version: account.wire.version + 1 });
        if (change?.blob) account.blob = change.blob;
        return structuredClone(account);
      },
    },
    identity: {
      currentIdentity: () => identity.did,
      currentIdentityGeneration: () => identity.generation,
    },
    notifyAccountPrefs: async () => {},
    kvGet: async (key) => stored.get(key),
    kvSet: async (key, value) => void stored.set(key, value),
    tellPhone,
  });
  const hold = () => {
    let release = () => {};
    gate.open = new Promise((resolve) => (release = resolve));
    return () => release();
  };
  const become = (did: Did | null) =>
    Object.assign(identity, { did, generation: identity.generation + 1 });
  return { ...prefs, account, become, hold, stored, tellPhone };
}

test('what the account has chosen holds on this phone, also without a network', async () => {
  const { hold, hydrateNotifyPrefs, loadCachedNotifyPrefs, notifyPrefs, stored, ...rest } = setUp({
    blob: { notify: { preview: 'hidden', categories: { call: false } } },
  });
  stored.set(copyOf(ANN), { soundOn: false });
  const release = hold();
  const hydrated = hydrateNotifyPrefs(ANN);
  await vi.waitFor(() => expect(notifyPrefs().soundOn).toBe(false));
  expect(rest.areNotifyPrefsLoaded()).toBe(false);
  release();
  await hydrated;
  const chosen = { preview: 'hidden', soundOn: true, version: 3 };
  expect(notifyPrefs()).toMatchObject({ ...chosen, categories: { ...categories, call: false } });
  expect(stored.get(copyOf(ANN))).toEqual(notifyPrefs());
  // Ben has just signed in here. He may have chosen on another phone that names are hidden.
  const unknown = { ...DEFAULT_NOTIFY_PREFS, preview: 'hidden' };
  expect(await loadCachedNotifyPrefs(BEN)).toEqual(unknown);
  expect(rest.tellPhone.mock.calls).toEqual([[false]]);
});

test('two quick changes both arrive, and the first answer takes nothing back', async () => {
  const { account, hold, hydrateNotifyPrefs, notifyPrefs, updateNotifyPrefs } = setUp({
    blob: { theme: 'dark', notify: { ringtone: 'bells' } },
  });
  await hydrateNotifyPrefs(ANN);
  const release = hold();
  const first = updateNotifyPrefs({ soundOn: false });
  const second = updateNotifyPrefs({ categories: { dm: false } });
  // Another device changes the settings meanwhile. This phone's changes must not undo that.
  account.blob = { ...account.blob, notify: { ringtone: 'bells', categories: { group: false } } };
  account.wire.notifyGroup = false;
  release();
  await first;
  expect(notifyPrefs()).toMatchObject({ soundOn: false, categories: { dm: false } });
  await second;
  expect(account.wire).toMatchObject({ notifyOn: true, notifyDm: false, notifyGroup: false });
  expect(account.blob).toMatchObject({
    theme: 'dark',
    notify: { ringtone: 'bells', soundOn: false, categories: { dm: false, group: false } },
  });
  expect(notifyPrefs().version).toBe(account.wire.version);
});

test('what another own device has changed holds here, too', async () => {
  const { account, hydrateNotifyPrefs, notifyPrefs, refreshNotifyPrefs, stored } = setUp();
  await hydrateNotifyPrefs(ANN);
  account.blob = { notify: { preview: 'hidden' } };
  account.wire.notifyOn = false;
  await refreshNotifyPrefs(ANN);
  expect(notifyPrefs()).toMatchObject({ receive: false, preview: 'hidden' });
  expect(stored.get(copyOf(ANN))).toEqual(notifyPrefs());
});

test('a device without the key changes what the store can read, and owes the rest', async () => {
  const { account, become, hydrateNotifyPrefs, notifyPrefs, updateNotifyPrefs } = setUp({
    wire: { settingsEnc: 'x', notifyOn: false, notifyCall: false, version: 1, updatedAt: 0 },
    ...{ blob: null, canEncrypt: false },
  });
  await hydrateNotifyPrefs(ANN);
  expect(notifyPrefs()).toMatchObject({ receive: false, categories: { call: false, dm: true } });
  await updateNotifyPrefs({ receive: true, preview: 'hidden' });
  expect([account.blob, account.wire.notifyOn]).toEqual([null, true]);
  Object.assign(account, { blob: {}, canEncrypt: true });
  await updateNotifyPrefs({ vibrateOn: false });
  expect(account.blob).toMatchObject({ notify: { preview: 'hidden', vibrateOn: false } });

  Object.assign(account, { blob: null, canEncrypt: false });
  await updateNotifyPrefs({ soundOn: false });
  become(ANN);
  Object.assign(account, { blob: {}, canEncrypt: true });
  await hydrateNotifyPrefs(ANN);
  await vi.waitFor(() => expect(account.blob).toMatchObject({ notify: { soundOn: false } }));
});

test('what a device without the key has switched off can be switched on elsewhere', async () => {
  const { account, become, hydrateNotifyPrefs, notifyPrefs, updateNotifyPrefs } = setUp({
    blob: null,
    canEncrypt: false,
  });
  await hydrateNotifyPrefs(ANN);
  await updateNotifyPrefs({ receive: false, categories: { dm: false }, soundOn: false });
  Object.assign(account.wire, { notifyOn: true, notifyDm: true });
  const { version } = account.wire;
  become(ANN);
  await hydrateNotifyPrefs(ANN);
  expect(notifyPrefs()).toMatchObject({ receive: true, categories: { dm: true }, soundOn: false });
  expect(account.wire.version).toBe(version);
  // This change must not make the device forget that it still has to send the one of the sound.
  await updateNotifyPrefs({ categories: { group: false } });
  expect(account.wire).toMatchObject({ notifyOn: true, notifyDm: true, notifyGroup: false });

  // Once the device has the account data key, it also writes its changes to the encrypted settings.
  Object.assign(account, { blob: { notify: { categories: { group: true } } }, canEncrypt: true });
  await updateNotifyPrefs({ vibrateOn: false });
  expect(account.blob).toMatchObject({
    notify: { soundOn: false, vibrateOn: false, categories: { dm: true, group: false } },
  });
});

test('a switch of identity during a write leaves the change with the old one, who sends it later', async () => {
  const { account, become, hold, hydrateNotifyPrefs, notifyPrefs, ...rest } = setUp();
  await hydrateNotifyPrefs(ANN);
  const release = hold();
  const written = rest.updateNotifyPrefs({ soundOn: false });
  become(BEN);
  const hydrated = hydrateNotifyPrefs(BEN);
  release();
  await Promise.all([written, hydrated]);
  expect(account.blob).toEqual({});
  expect(notifyPrefs().soundOn).toBe(true);
  expect(rest.stored.get(copyOf(ANN))).toMatchObject({ soundOn: false });
  expect(await rest.loadCachedNotifyPrefs(ANN)).toMatchObject({ soundOn: false });

  become(ANN);
  await hydrateNotifyPrefs(ANN);
  expect(notifyPrefs().soundOn).toBe(false);
  await vi.waitFor(() => expect(account.blob).toMatchObject({ notify: { soundOn: false } }));
  await vi.waitFor(() => expect(rest.stored.get(copyOf(ANN))).toEqual(notifyPrefs()));
});

test.each([
  { name: 'normally', shows: true },
  { name: 'with everything off', prefs: { receive: false }, shows: false },
  { name: 'with its kind off', prefs: { categories: { ...categories, dm: false } }, shows: false },
  { name: 'in a muted chat', context: { conversationMuted: true }, shows: false },
  { name: 'in the chat on the screen', context: { isCurrentConversation: true }, shows: false },
])('a message notifies $name: $shows', ({ prefs, context, shows }) => {
  expect(shouldNotify({ ...DEFAULT_NOTIFY_PREFS, ...prefs }, 'dm', context)).toBe(shows);
});

test('settings of another version of the app are read as far as they are known', () => {
  const blob = { notify: { preview: 'everything', categories: null } };
  expect(prefsFromBlob(blob, true, 0)).toEqual(DEFAULT_NOTIFY_PREFS);
});
