import { expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import { ServiceError } from '@/services/http/service-error';
import type { AccountDb } from '@/state/db/create-account-db';
import { didNamed } from '../../../../test/did-named';
import { type ConversationPref, defaultPref } from './conv-pref-model';
import type { ConvPref } from './conv-pref-requests';
import { createConvPrefsStore } from './conv-prefs-store';
import { createPrefSync } from './create-conv-pref-sync';
import { planMuteMigration } from './mute-migration';

const ME = didNamed('me');
const [A, B, C] = ['a', 'b', 'c'] as const;
const stored = (sessionId: string, fields: Partial<ConversationPref>) => ({
  ...defaultPref(sessionId),
  ...fields,
});

function setUp(rows: ConversationPref[] = []) {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  let now = 100;
  const upsertPref = vi.fn(async (_: AccountDb, _pref: ConversationPref) => {});
  const loadAllPrefs = vi.fn(async () => rows);
  const sync = {
    pullConvPrefs: vi.fn(async () => ({ applied: 0, skipped: 0, maxOwnerSeq: 0 })),
    pushConvPref: vi.fn(async () => true),
    flushPendingPush: vi.fn(async () => 0),
    clearPrefSyncState: vi.fn(),
  };
  const store = createConvPrefsStore({
    repository: {
      openAccountDb: async () => ({}) as AccountDb,
      getAccountDb: () => ({}) as AccountDb,
      loadAllPrefs,
      upsertPref,
    },
    sync,
    serverTimeNow: () => now,
    applyGroupNotePrefs: async () => {},
  });
  const setTime = (time: number) => {
    now = time;
  };
  return { store, sync, upsertPref, loadAllPrefs, setTime };
}

test('a mute ends by itself, and only changes are pushed', async () => {
  const { store, sync, setTime } = setUp();
  await store.loadConvPrefsForDid(ME);
  expect(store.getPref(A)).toBe(store.getPref(A));
  store.setMuted(A, false);
  store.setMuted(A, true, 200);
  store.setMuted(A, true, 200);
  expect(store.isConvMuted(A)).toBe(true);
  setTime(200);
  expect(store.isConvMuted(A)).toBe(false);
  store.advanceReadWatermark(A, 50);
  store.advanceReadWatermark(A, 50);
  store.setHidden(A, true);
  expect(sync.pushConvPref.mock.calls).toEqual([
    [A, ['muted', 'muteUntil'], expect.anything(), ME],
    [A, ['readWatermark'], expect.anything(), ME],
  ]);
});

test('the list begins with the latest pin', async () => {
  const { store } = setUp([
    stored(A, { pinned: true, pinnedAt: 1 }),
    stored(B, { pinned: true, pinnedAt: 2 }),
  ]);
  await store.loadConvPrefsForDid(ME);
  const items = [A, B, C, 'd'].map((sessionId, lastActiveAt) => ({ sessionId, lastActiveAt }));
  expect(store.sortSessionsForList(items).map(({ sessionId }) => sessionId)).toEqual([
    B,
    A,
    'd',
    C,
  ]);
});

test('what is changed before the preferences are there changes what was stored', async () => {
  const { store, sync, upsertPref } = setUp([
    stored(A, { hidden: true, readWatermark: 9, version: 4 }),
  ]);
  const loaded = store.loadConvPrefsForDid(ME);
  store.reviveConversation(A);
  store.setPinned(A, true);
  store.advanceReadWatermark(A, 5);
  expect(store.getPref(A).pinned).toBe(true);
  expect(sync.pushConvPref).not.toHaveBeenCalled();
  await loaded;
  const expected = { hidden: false, pinned: true, readWatermark: 9, version: 4 };
  expect(store.getPref(A)).toMatchObject(expected);
  expect(upsertPref.mock.lastCall?.[1]).toMatchObject(expected);
  expect(sync.pushConvPref).toHaveBeenCalledOnce();
});

test('an equal draft tells nobody', async () => {
  const { store } = setUp();
  await store.loadConvPrefsForDid(ME);
  store.setDraft(A, { text: 'Hi', mentions: ['Ben'], updatedAt: 1 });
  const listener = vi.fn();
  store.subscribeConvPrefs(listener);
  store.setDraft(A, { text: 'Hi', mentions: ['Ben'], updatedAt: 2 });
  store.clearDraft(B);
  expect(listener).not.toHaveBeenCalled();
  store.clearDraft(A);
  expect(store.getPref(A).draft).toBeUndefined();
});

test('a record of another device that could not be stored is taken back', async () => {
  const { store, sync, upsertPref } = setUp([stored(A, { version: 1 })]);
  await store.loadConvPrefsForDid(ME);
  const applied = vi.fn();
  const pull = async (prefs: { apply(pref: ConversationPref): Promise<void> }) => {
    await prefs.apply(stored(A, { pinned: true, readWatermark: 5, version: 2 }));
    return { applied: 1, skipped: 0, maxOwnerSeq: 1 };
  };
  sync.pullConvPrefs.mockImplementation(pull as never);
  upsertPref.mockRejectedValueOnce(new Error('disk full'));
  await store.syncConvPrefs(applied);
  expect(store.getPref(A).pinned).toBe(false);
  expect(sync.flushPendingPush).not.toHaveBeenCalled();

  await store.syncConvPrefs(applied);
  expect(store.getPref(A).pinned).toBe(true);
  expect(applied).toHaveBeenCalledOnce();
});

const someTime = () => new Promise((resolve) => setTimeout(resolve, Math.random() * 4));

/**
 * Starts two devices of one identity, which use the same server. One whose `isOnline` is set to
 * false can't reach it. `pause` delays each request and its answer.
 */
async function setUpDevices(pause: () => Promise<unknown> = async () => {}) {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const held = new Map<string, ConvPref>();
  let ownerSeq = 0;

  async function start() {
    const device = { isOnline: true };
    const db = {} as AccountDb;
    const cursors = new Map<string, string>();
    const ask = async <Answer>(answer: () => Answer) => {
      await pause();
      if (!device.isOnline) throw new CodedError('ERR_NETWORK');
      const answered = answer();
      await pause();
      return answered;
    };
    const sync = createPrefSync({
      repository: {
        getAccountDb: () => db,
        readCursor: async (_, scope) => ({ cursor: cursors.get(scope) ?? null }),
        writeCursor: async (_, scope, cursor) => void cursors.set(scope, cursor),
      },
      getConvPref: (id) => ask(() => ({ pref: held.get(id), found: held.has(id) })),
      listAllConvPrefs: (since = 0) =>
        ask(() => {
          const prefs = [...held.values()].filter((pref) => pref.ownerSeq > since);
          return { prefs, maxOwnerSeq: ownerSeq };
        }),
      putConvPref: (pref) =>
        ask(() => {
          if (pref.version <= (held.get(pref.sessionAddr)?.version ?? 0)) {
            throw new ServiceError('ERR_STALE_VERSION', '', 412);
          }
          ownerSeq += 1;
          held.set(pref.sessionAddr, { ...pref, ownerSeq });
        }),
      serverTimeNow: () => 100,
      notifyMuteCommitted: async () => {},
    });
    const store = createConvPrefsStore({
      repository: {
        openAccountDb: async () => db,
        getAccountDb: () => db,
        loadAllPrefs: async () => [],
        upsertPref: async () => {},
      },
      sync,
      serverTimeNow: () => 100,
      applyGroupNotePrefs: async () => {},
    });
    await store.loadConvPrefsForDid(ME);
    return Object.assign(device, store);
  }
  const reaches = (expected: Partial<ConvPref>) =>
    vi.waitFor(() => expect(held.get(A)).toMatchObject(expected));
  return { phone: await start(), desk: await start(), reaches };
}

test('reading on one device takes back nothing that another one has set', async () => {
  const { phone, desk, reaches } = await setUpDevices();
  const heard = vi.fn();
  await desk.syncConvPrefs(({ readWatermark }) => heard(readWatermark));
  phone.advanceReadWatermark(A, 5);
  phone.setPinned(A, true);
  await reaches({ pinned: true });
  desk.setMuted(A, true);
  await reaches({ pinned: true, muted: true, readWm: 5 });
  await vi.waitFor(() => expect(desk.getPref(A)).toMatchObject({ pinned: true, readWatermark: 5 }));
  expect(heard.mock.calls).toEqual([[5]]);

  desk.advanceReadWatermark(A, 6);
  await reaches({ pinned: true, muted: true, readWm: 6 });
  await phone.syncConvPrefs();
  expect(phone.getPref(A)).toMatchObject({ pinned: true, muted: true, readWatermark: 6 });
});

test.each([
  ['syncs', (desk: { syncConvPrefs(): Promise<void> }) => desk.syncConvPrefs()],
  ['reads on', async () => {}],
])('a device comes back, %s, and leaves what others have set meanwhile', async (_, first) => {
  const { phone, desk, reaches } = await setUpDevices();
  desk.isOnline = false;
  for (const time of [1, 2, 3, 9]) desk.advanceReadWatermark(A, time);
  phone.setMuted(A, true);
  await reaches({ muted: true });
  desk.isOnline = true;
  await first(desk);
  desk.advanceReadWatermark(A, 10);
  await reaches({ muted: true, readWm: 10 });
  await vi.waitFor(() => expect(desk.isConvMuted(A)).toBe(true));
});

test('whatever two devices change at once, both end with the last change of each', async () => {
  const talks = Array.from({ length: 200 }, async () => {
    const { phone, desk } = await setUpDevices(someTime);
    for (let time = 1; time <= 20; time += 1) {
      const reader = Math.random() < 0.5 ? phone : desk;
      reader.isOnline = Math.random() < 0.8;
      reader.advanceReadWatermark(A, time);
      if (time % 3 === 0) phone.setPinned(A, time % 2 === 0);
      if (time % 4 === 0) desk.setMuted(A, time % 8 === 0);
      await someTime();
    }
    for (const device of [phone, desk]) device.isOnline = true;
    for (const device of [phone, desk, phone]) await device.syncConvPrefs();
    return [phone.getPref(A), desk.getPref(A)];
  });
  const last = { pinned: true, muted: false, readWatermark: 20 };
  for (const prefs of await Promise.all(talks)) expect(prefs).toMatchObject([last, last]);
});

test('work for one identity ends with the next', async () => {
  const { store, sync } = setUp([stored(A, { pinned: true })]);
  const first = store.loadConvPrefsForDid(ME);
  const synced = store.syncConvPrefs();
  store.clearConvPrefsInMemory();
  await Promise.all([first, synced]);
  expect(store.getSnapshot().size).toBe(0);
  expect(sync.pullConvPrefs).not.toHaveBeenCalled();
  expect(sync.clearPrefSyncState).toHaveBeenCalled();
});

test('old mutes are taken over once each', () => {
  const entries = [A, A, B, C, null].map((sessionId) => ({ sessionId, muted: sessionId !== C }));
  expect(planMuteMigration(entries, (sessionId) => sessionId === B)).toEqual({
    toMute: [A],
    alreadyMuted: 1,
  });
});
