import { expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { CodedError } from '@/lib/errors';
import { didNamed } from '../../../test/did-named';
import { createPrivacyPreferences } from './privacy-preferences';
import { DEFAULT_PRIVACY_PREFS, type PrivacyPrefs } from './privacy-requests';

const [ME, OTHER] = [didNamed('me'), didNamed('other')] as const;

/** A store with one record for each owner. It only accepts records that are newer than its own. */
function setUp(records: Record<string, Partial<PrivacyPrefs>> = {}) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const store = new Map(
    Object.entries(records).map(([did, prefs]) => [did, { ...DEFAULT_PRIVACY_PREFS, ...prefs }]),
  );
  const getPrivacyPrefs = vi.fn(async (did = '') => {
    const prefs = store.get(did);
    return { prefs: prefs ?? DEFAULT_PRIVACY_PREFS, found: prefs !== undefined };
  });
  const putPrivacyPrefs = vi.fn(async (prefs: PrivacyPrefs, did = '') => {
    if (prefs.version <= (store.get(did)?.version ?? -1)) throw new CodedError('ERR_STALE');
    store.set(did, prefs);
    return { version: prefs.version };
  });
  const notifyAccountPrefs = vi.fn(async () => {});
  const ports = { getPrivacyPrefs, putPrivacyPrefs, notifyAccountPrefs };
  const privacy = createPrivacyPreferences(ports);
  return {
    ...privacy,
    shown: privacy.getPrivacyPrefsSnapshot,
    store,
    ...ports,
  };
}

test('an identity without a record gets the defaults, here and in the store', async () => {
  const { hydratePrivacyPrefs, store, getPrivacyPrefs, shown } = setUp();
  await hydratePrivacyPrefs(ME);
  await hydratePrivacyPrefs(ME);
  expect(getPrivacyPrefs).toHaveBeenCalledOnce();
  expect(shown()).toEqual(DEFAULT_PRIVACY_PREFS);
  expect(store.get(ME)).toEqual(DEFAULT_PRIVACY_PREFS);
});

test('one identity never has the preferences of another', async () => {
  const privacy = setUp({ [ME]: { hideReadReceipt: true }, [OTHER]: { whoCanMsg: 'contacts' } });
  const first = privacy.hydratePrivacyPrefs(ME);
  const second = privacy.hydratePrivacyPrefs(OTHER);
  await Promise.all([first, second]);
  expect(privacy.privacyPrefsLoadedFor(ME)).toBe(false);
  expect(privacy.privacyPrefsLoadedFor(OTHER)).toBe(true);
  expect(privacy.shown()).toMatchObject({ whoCanMsg: 'contacts', hideReadReceipt: false });
  expect(privacy.privacyPrefsOf(OTHER)).toBe(privacy.shown());
  expect(privacy.privacyPrefsOf(ME)).toEqual(DEFAULT_PRIVACY_PREFS);

  // A refused change causes a new load. During this load, another identity signs in.
  privacy.putPrivacyPrefs.mockRejectedValueOnce(new CodedError('ERR_STALE'));
  await privacy.updatePrivacyPrefs({ whoCanMsg: 'allowlist' });
  const next = privacy.hydratePrivacyPrefs(ME);
  expect(privacy.shown().whoCanMsg).toBe('anyone');
  await next;
  await vi.waitFor(() => expect(privacy.privacyPrefsLoadedFor(ME)).toBe(true));
  await privacy.hydratePrivacyPrefs(OTHER);

  const late = privacy.updatePrivacyPrefs({ whoCanCall: 'contacts' });
  const back = privacy.hydratePrivacyPrefs(ME);
  expect(privacy.privacyPrefsLoadedFor(OTHER)).toBe(false);
  await Promise.all([late, back]);
  expect(privacy.shown()).toMatchObject({ whoCanCall: 'anyone', hideReadReceipt: true });
});

test('a refused change is taken back, and the next one succeeds', async () => {
  const { store, shown, ...privacy } = setUp({ [ME]: { version: 2 } });
  await privacy.hydratePrivacyPrefs(ME);
  // Another device of the identity changes the settings.
  store.set(ME, { ...DEFAULT_PRIVACY_PREFS, whoCanMsg: 'contacts', version: 6 });

  const refused = privacy.updatePrivacyPrefs({ hideReadReceipt: true });
  expect(shown().hideReadReceipt).toBe(true);
  expect(await refused).toBe(false);
  expect(shown().hideReadReceipt).toBe(false);
  await vi.waitFor(() => expect(shown().whoCanMsg).toBe('contacts'));
  expect(await privacy.updatePrivacyPrefs({ hideReadReceipt: true })).toBe(true);
  expect(store.get(ME)).toMatchObject({ whoCanMsg: 'contacts', hideReadReceipt: true, version: 7 });
});

test('what one own device changes holds on the others, however quickly it follows', async () => {
  const { store, shown, notifyAccountPrefs, ...privacy } = setUp({ [ME]: {} });
  await privacy.hydratePrivacyPrefs(ME);
  await privacy.updatePrivacyPrefs({ hideReadReceipt: true });
  expect(notifyAccountPrefs).toHaveBeenCalledExactlyOnceWith(ME);

  const before = { prefs: { ...shown() }, found: true };
  const late = createDeferred<typeof before>();
  privacy.getPrivacyPrefs.mockReturnValueOnce(late.promise);
  const first = privacy.refreshPrivacyPrefs(ME);
  await vi.waitFor(() => expect(privacy.getPrivacyPrefs).toHaveBeenCalledTimes(2));
  expect(privacy.privacyPrefsSettledFor(ME)).toBe(false);
  store.set(ME, { ...shown(), whoCanMsg: 'allowlist', version: 7 });
  const second = privacy.refreshPrivacyPrefs(ME);
  late.resolve(before);
  await Promise.all([first, second]);
  expect(shown()).toMatchObject({ whoCanMsg: 'allowlist', hideReadReceipt: true, version: 7 });

  // If the settings can't be loaded again, the known ones stay valid.
  privacy.getPrivacyPrefs.mockRejectedValueOnce(new CodedError('ERR_NETWORK'));
  const heard = vi.fn(() => privacy.privacyPrefsSettledFor(ME));
  privacy.subscribePrivacyPrefs(heard);
  await expect(privacy.refreshPrivacyPrefs(ME)).rejects.toMatchObject({ code: 'ERR_NETWORK' });
  expect(heard).toHaveLastReturnedWith(true);
});

test('what the store has taken is known, even if nothing could be loaded before', async () => {
  const { shown, getPrivacyPrefs, ...privacy } = setUp();
  getPrivacyPrefs.mockRejectedValueOnce(new CodedError('ERR_NETWORK'));
  await privacy.hydratePrivacyPrefs(ME);
  expect(privacy.privacyPrefsLoaded()).toBe(false);
  expect(await privacy.updatePrivacyPrefs({ whoCanMsg: 'contacts' })).toBe(true);
  expect(privacy.privacyPrefsLoaded()).toBe(true);
  expect(shown().whoCanMsg).toBe('contacts');
});

test('of two quick changes the one that fails takes only itself back', async () => {
  const { store, shown, putPrivacyPrefs, ...privacy } = setUp({ [ME]: {} });
  await privacy.hydratePrivacyPrefs(ME);
  putPrivacyPrefs.mockRejectedValueOnce(new CodedError('ERR_NETWORK'));
  const changes = [{ hideReadReceipt: true }, { whoCanCall: 'contacts' as const }];
  expect(await Promise.all(changes.map(privacy.updatePrivacyPrefs))).toEqual([false, true]);
  expect(shown()).toMatchObject({ hideReadReceipt: false, whoCanCall: 'contacts' });
  expect(store.get(ME)).toEqual(shown());
});
