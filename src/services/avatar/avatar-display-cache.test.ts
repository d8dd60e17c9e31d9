import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { AppState } from '@/platform/app-state';
import type { NetworkReport } from '@/platform/network';
import { watchReturn } from '@/services/runtime/watch-return';
import { openAccountDb } from '@/state/db/account-db';
import type { AccountDb } from '@/state/db/create-account-db';
import type { AvatarDisplay } from './avatar-display-dao';
import * as dao from './avatar-display-dao';
import { avatarKey } from './avatar-ref';
import { createAvatarDisplayCache } from './create-avatar-display-cache';

const [ME, OTHER] = [canonicalDid('1'.repeat(32)), canonicalDid('2'.repeat(32))] as const;
/** The form in which folders and groups are named. */
const MY_ID = '1'.repeat(32);
const [A, B, C] = ['a', 'b', 'c'].map((digit) => avatarKey(digit.repeat(64))) as [
  string,
  string,
  string,
];
const ANN = { kind: 'user', id: 'a'.repeat(32) } as const;
const BEN = { kind: 'user', id: 'b'.repeat(32) } as const;
const key = ({ kind, id }: typeof ANN | typeof BEN) => `${kind}:${id}`;
const db = {} as AccountDb;

/** Downloads succeed at once, unless the test delays them. */
function setUp(stored: AvatarDisplay[] = [], filesThere: string[] = []) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const rows = new Map(stored.map((row) => [`${row.kind}:${row.id}`, row]));
  const files = new Set(filesThere);
  const prepareAvatarFile = vi.fn(async (_: string, ref: string) => {
    files.add(ref);
    return `file:${ref}`;
  });
  const removeFalseAvatar = vi.fn(async (_: string, _ref: string) => {});
  let wakeUp = () => {};
  const endWakeup = vi.fn();
  const cancelAvatarDownloads = vi.fn();
  const cache = createAvatarDisplayCache({
    prepareAvatarFile,
    cancelAvatarDownloads,
    avatarFileUri: (_, ref) => `file:${ref}`,
    pruneAvatarFiles: (_, refs) => refs.filter((ref) => files.has(ref)),
    removeAvatarFile: (_, ref) => void files.delete(ref),
    removeFalseAvatar,
    rows: {
      loadAvatarDisplays: async () => [...rows.values()],
      saveAvatarDisplay: async (_, row, isValid) => {
        if (isValid()) rows.set(`${row.kind}:${row.id}`, row);
        return isValid();
      },
      avatarDisplayUsesRef: async (_, ref) => [...rows.values()].some((row) => row.ref === ref),
    },
    watchReturn: (callback) => {
      wakeUp = () => callback('network');
      return endWakeup;
    },
  });
  const watch = (target: typeof ANN | typeof BEN, ref: string) =>
    cache.watch(target, ref, cache.contextToken() ?? {});
  const shows = (target: typeof ANN | typeof BEN, ref: string) =>
    vi.waitFor(() => expect(cache.displayedRef(key(target))).toBe(ref));
  const held = () => {
    let letGo = () => {};
    const waiting = new Promise<void>((resolve) => {
      letGo = resolve;
    });
    prepareAvatarFile.mockImplementationOnce(async (_, ref) => {
      await waiting;
      return `file:${ref}`;
    });
    return () => letGo();
  };
  return {
    ...cache,
    watchFor: cache.watch,
    watch,
    shows,
    held,
    rows,
    files,
    prepareAvatarFile,
    removeFalseAvatar,
    endWakeup,
    cancelAvatarDownloads,
    wakeUp: () => wakeUp(),
  };
}

test('after a start the last pictures are there at once', async () => {
  const cache = setUp(
    [
      { ...ANN, ref: A, uri: 'file:old' },
      { ...BEN, ref: B, uri: 'file:gone' },
      { kind: 'group', id: MY_ID, ref: 'builtin:mood-01', uri: 'builtin:mood-01' },
    ],
    [A],
  );
  await cache.loadAvatarDisplayCache(ME, db);
  expect(cache.displayedUri(key(ANN))).toBe(`file:${A}`);
  expect(cache.displayedUri(key(BEN))).toBeNull();
  expect(cache.displayedRef(`group:${MY_ID}`)).toBe('builtin:mood-01');
  expect(cache.prepareAvatarFile).not.toHaveBeenCalled();
});

test('an own picture that the server has exchanged is loaded again', async () => {
  const me = { kind: 'user', id: MY_ID } as const;
  const { loadAvatarDisplayCache, files, removeFalseAvatar, displayedRef } = setUp(
    [{ ...me, ref: A, uri: 'old' }],
    [A],
  );
  removeFalseAvatar.mockImplementation(async (_, ref) => void files.delete(ref));
  await loadAvatarDisplayCache(ME, db);
  expect(displayedRef(key(me))).toBeNull();
});

test('the old picture stays until the new one is ready, and as long as somebody shows it', async () => {
  const { watch, shows, files, held, ...cache } = setUp();
  await cache.loadAvatarDisplayCache(ME, db);
  watch(ANN, A);
  const endBen = watch(BEN, A);
  await Promise.all([shows(ANN, A), shows(BEN, A)]);
  const letGo = held();
  watch(ANN, B);
  await vi.waitFor(() => expect(cache.prepareAvatarFile).toHaveBeenLastCalledWith(MY_ID, B));
  watch(ANN, C);
  expect(cache.displayedRef(key(ANN))).toBe(A);
  letGo();
  await shows(ANN, C);
  expect(cache.rows.get(key(ANN))?.ref).toBe(C);
  expect([...files].sort()).toEqual([A, C]);

  endBen?.();
  watch(BEN, 'builtin:mood-01');
  await shows(BEN, 'builtin:mood-01');
  expect(files.has(A)).toBe(true);
});

test('a file goes when nobody shows its picture any more', async () => {
  const { watch, shows, files, ...cache } = setUp();
  await cache.loadAvatarDisplayCache(ME, db);
  const end = watch(ANN, A);
  await shows(ANN, A);
  end?.();
  watch(ANN, B);
  await shows(ANN, B);
  await vi.waitFor(() => expect([...files]).toEqual([B]));
});

test('what failed is tried again when the phone wakes up, for those on screen', async () => {
  const { watch, shows, prepareAvatarFile, wakeUp, ...cache } = setUp();
  await cache.loadAvatarDisplayCache(ME, db);
  prepareAvatarFile.mockRejectedValue(new Error('offline'));
  watch(ANN, A);
  const end = watch(BEN, B);
  await vi.waitFor(() => expect(console.warn).toHaveBeenCalledTimes(2));
  end?.();
  prepareAvatarFile.mockReset().mockImplementation(async (_, ref) => `file:${ref}`);
  wakeUp();
  await shows(ANN, A);
  expect(prepareAvatarFile).toHaveBeenCalledOnce();
});

test('a switch of the identity ends everything', async () => {
  const { watch, held, rows, contextToken, ...cache } = setUp();
  expect(watch(ANN, A)).toBeUndefined();
  await cache.loadAvatarDisplayCache(ME, db);
  const before = contextToken() ?? {};
  const letGo = held();
  watch(ANN, A);
  await vi.waitFor(() => expect(cache.prepareAvatarFile).toHaveBeenCalled());
  const loading = cache.loadAvatarDisplayCache(OTHER, db);
  expect(cache.cancelAvatarDownloads).toHaveBeenCalledWith(MY_ID);
  expect(cache.endWakeup).toHaveBeenCalled();
  letGo();
  await loading;
  expect(cache.watchFor(ANN, A, before)).toBeUndefined();
  expect(cache.displayedRef(key(ANN))).toBeNull();
  expect(rows.size).toBe(0);
});

test('rows belong to the database that is open', async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  const row = { ...ANN, ref: A, uri: 'file:a' };
  const own = await openAccountDb(ME);
  expect(await dao.saveAvatarDisplay(own, { ...row, ref: B }, () => true)).toBe(true);
  expect(await dao.saveAvatarDisplay(own, row, () => true)).toBe(true);
  const isValid = vi.fn(() => false).mockReturnValueOnce(true);
  expect(await dao.saveAvatarDisplay(own, { ...row, ref: C }, isValid)).toBe(false);
  expect(await dao.loadAvatarDisplays(own)).toEqual([row]);
  expect(await dao.avatarDisplayUsesRef(own, A)).toBe(true);
  expect(await dao.avatarDisplayUsesRef(own, C)).toBe(false);

  await openAccountDb(OTHER);
  expect(await dao.saveAvatarDisplay(own, row, () => true)).toBe(false);
  expect(await dao.loadAvatarDisplays(own)).toEqual([]);
  expect(await dao.avatarDisplayUsesRef(own, C)).toBe(true);
});

test('wakes up when the app or the network comes back', () => {
  const callback = vi.fn();
  let report = (_: Partial<NetworkReport>) => {};
  let change = (_: AppState) => {};
  watchReturn(callback, {
    watchNetwork: (listener) => {
      report = listener as typeof report;
      return () => {};
    },
    appState: {
      current: 'active',
      subscribe: (listener) => {
        change = listener;
        return () => {};
      },
    },
  });
  report({ type: 'wifi', isConnected: true, isInternetReachable: null });
  change('background');
  expect(callback).not.toHaveBeenCalled();
  report({ type: 'wifi', isConnected: true, isInternetReachable: false });
  report({ type: 'wifi', isConnected: true, isInternetReachable: null });
  expect(callback).toHaveBeenCalledTimes(1);
  report({ type: 'cellular', isConnected: true, isInternetReachable: null });
  expect(callback).toHaveBeenCalledTimes(2);
  change('active');
  expect(callback).toHaveBeenCalledTimes(3);
});
