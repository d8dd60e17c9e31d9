import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import type { Did } from '@/lib/did';
import { type AccountEntry, createAccountList } from '@/services/account/account-list';
import { AUTH_ID_KEY, AUTH_SESSION_KEY } from '@/services/account/auth-keys';
import { didNamed } from '../../test/did-named';
import { type AccountLifecycleDeps, createAccountLifecycle } from './account-lifecycle';
import { createIdentityContext, SIGNED_OUT } from './identity-context';

const A: AccountEntry = { did: didNamed('aa'), method: 'google', owner: 'ada@example.org' };
const B: AccountEntry = { did: didNamed('bb'), method: 'wallet', creationChain: 'BSC' };

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

interface Phone {
  listed?: AccountEntry[];
  signedIn?: AccountEntry;
  /** DIDs whose keys are on the phone. "locked": the keys can't be read at the moment. */
  keys?: Did[] | 'locked';
  unbind?: 'done' | 'retry';
}

/** A phone on which some identities are known, and one may be signed in. */
async function setUp({ listed = [A, B], signedIn, keys = [A.did, B.did], unbind = 'done' }: Phone) {
  const store = new Map<string, unknown>([['auth.accounts.v1', listed]]);
  if (signedIn) store.set(AUTH_ID_KEY, signedIn).set(AUTH_SESSION_KEY, true);
  const kv = {
    get: vi.fn(async (key: string) => store.get(key)),
    set: vi.fn(async (key: string, value: unknown) => void store.set(key, value)),
    remove: vi.fn(async (key: string) => void store.delete(key)),
  };
  const context = createIdentityContext();
  const list = createAccountList({
    kvGet: kv.get,
    kvSet: kv.set,
    setCurrentIdentity: context.setCurrentIdentity,
  });

  /** What was done to the identities' data, in order. */
  const done: string[] = [];
  const note =
    (name: string) =>
    async (...args: unknown[]) =>
      void done.push([name, ...args.filter((arg) => typeof arg === 'string')].join(' '));
  const noteNow = (name: string) => (did?: string) => void note(name)(did);
  const deps = {
    kv,
    accounts: {
      list: list.listAccounts,
      upsert: list.upsertAccount,
      remove: list.removeAccount,
      firstOtherThan: list.firstOtherThan,
      hydrate: list.hydrateAccounts,
      flush: list.flushAccounts,
    },
    deviceSession: {
      activate: async (did) => keys.includes(did),
      isMissing: async (did) => {
        if (keys === 'locked') throw new Error('locked');
        return !keys.includes(did);
      },
      activateLate: note('activate late'),
      deactivate: note('deactivate'),
      suspend: vi.fn(note('suspend')),
      clearForDid: vi.fn(note('clear keys')),
    },
    push: {
      unbind: vi.fn(async (did) => {
        done.push(`unbind ${did}`);
        return unbind;
      }),
      bind: note('bind'),
      clearNotifications: vi.fn(async () => {}),
    },
    secrets: {
      clearRemarkPdk: note('remark'),
      clearWalletIdentity: async () => {},
      clearTwoFactor: async () => {},
      clearPrivacyLeaves: async () => {},
      clearGroupKeyRing: note('ring'),
      clearGk: async () => {},
      clearPrivacyInviteVer: async () => {},
    },
    clearCursors: async () => {},
    hasAccountDb: async (did) => listed.some((entry) => entry.did === did),
    deleteAccountDb: vi.fn(note('delete database')),
    removeAvatarFiles: async () => {},
    removeMediaFiles: vi.fn(async (_did: string) => {}),
    removeEntries: note('entries'),
    renewInstallation: vi.fn(async () => {}),
    endAppLock: vi.fn(async () => {}),
    endServices: async () => {},
    wallet: { syncCreationChain: vi.fn(), remember: note('remember') },
    telemetry: { timed: (_, step) => step(), markHydrateSub: vi.fn() },
    chatOwnerDid: () => context.auth().did,
    localAccountDataLoad: vi.fn(async () => {}),
    loadAccountData: noteNow('load'),
    restoreAccountData: noteNow('restore'),
    resetSyncStatus: () => {},
    clearSessionState: noteNow('clear session'),
    clearRevokedSessionState: () => {},
    clearCurrentSessionState: noteNow('clear current'),
    stopOutbox: () => {},
    clearAccountScopedMemory: () => {},
    listGroupIds: vi.fn(async () => ['g1']),
  } satisfies AccountLifecycleDeps;

  const lifecycle = createAccountLifecycle(context, deps);
  await lifecycle.hydrateAuth();
  done.length = 0;
  return {
    lifecycle,
    context,
    deps,
    done,
    stored: (key: string) => store.get(key),
    listedDids: () => list.listAccounts().map(({ did }) => did),
  };
}

test('an identity signs in, and its record outlives a logout', async () => {
  const { lifecycle, context, done, stored } = await setUp({ listed: [A] });
  lifecycle.login('google', A.did, A.owner, undefined, 'ETH');
  lifecycle.login('google', A.did, A.owner);
  expect(context.auth()).toEqual({ loggedIn: true, ...A });
  expect([context.authGeneration(), context.currentIdentity()]).toEqual([2, A.did]);
  await vi.waitFor(() => expect(stored(AUTH_ID_KEY)).toEqual(A));
  expect(stored(AUTH_SESSION_KEY)).toBe(true);
  expect(done).toEqual([`load ${A.did}`, `load ${A.did}`]);

  lifecycle.logout();
  expect(context.auth()).toEqual({ loggedIn: false, did: '' });
  await vi.waitFor(() => expect(stored(AUTH_SESSION_KEY)).toBeUndefined());
  expect(await lifecycle.getLocalIdentity()).toEqual(A);
  expect(done).toContain(`unbind ${A.did}`);
});

test('another identity takes over the pushes, and a wallet keeps its chain', async () => {
  const { lifecycle, context, done } = await setUp({ signedIn: A });
  lifecycle.login('wallet', B.did);
  expect(context.auth().creationChain).toBe('BSC');
  expect(done).toEqual([`load ${B.did}`, `remember ${B.did} BSC`, `unbind ${A.did}`]);
});

test.each<Phone & { name: string; result: object; listed: AccountEntry[]; left: string[] }>([
  { name: 'the only one', listed: [A], result: { kind: 'welcome' }, left: [] },
  { name: 'one of two', listed: [A, B], result: { kind: 'switched', did: B.did }, left: [B.did] },
  {
    name: 'one beside another without keys',
    listed: [A, B],
    keys: [A.did],
    result: { kind: 'welcome' },
    left: [],
  },
  {
    name: 'one whose pushes go on',
    listed: [A, B],
    unbind: 'retry',
    result: { kind: 'push-unbind-failed' },
    left: [A.did, B.did],
  },
])('signing out $name', async ({ name: _, result, left, ...phone }) => {
  const { lifecycle, context, done, stored, listedDids } = await setUp({ signedIn: A, ...phone });
  expect(await lifecycle.signOutCurrentIdentity()).toEqual(result);
  expect(listedDids()).toEqual(left);
  expect(context.currentIdentity()).toBe(left[0] ?? null);
  expect(stored(AUTH_SESSION_KEY)).toBe(left.length > 0 || undefined);
  expect((stored(AUTH_ID_KEY) as AccountEntry | undefined)?.did).toBe(left[0]);
  expect(done.includes(`suspend ${A.did}`)).toBe(phone.unbind !== 'retry');
  expect(done.join()).not.toContain('clear keys');
});

test('who signs out stays signed out if the app is closed before the next identity is stored', async () => {
  const { lifecycle, deps, stored } = await setUp({ signedIn: A });
  const write = deps.kv.set.getMockImplementation();
  deps.kv.set.mockImplementation(async (key, value) => {
    if (key !== AUTH_ID_KEY) await write?.(key, value);
  });
  await lifecycle.signOutCurrentIdentity();
  expect([stored(AUTH_SESSION_KEY), stored(AUTH_ID_KEY)]).toEqual([true, undefined]);
});

test('a sign-out that fails half-way is taken back', async () => {
  const { lifecycle, context, deps, done, stored } = await setUp({ signedIn: A });
  deps.deviceSession.suspend.mockRejectedValue(new Error('locked'));
  await expect(lifecycle.signOutCurrentIdentity()).rejects.toThrow('locked');
  expect([context.currentIdentity(), stored(AUTH_SESSION_KEY)]).toEqual([A.did, true]);
  expect(done).toEqual([`unbind ${A.did}`, `bind ${A.did}`]);
});

test.each<Phone & { name: string; newcomer?: Did; ends: boolean }>([
  { name: 'who signed out before', listed: [A], signedIn: A, ends: true },
  { name: 'whose keys are gone', listed: [A], keys: [], ends: true },
  { name: 'whose chats are still here', listed: [A], ends: false },
  { name: 'whose keys cannot be read now', listed: [A], keys: 'locked', ends: false },
  { name: 'who comes back', listed: [A], signedIn: A, newcomer: A.did, ends: false },
])('a newcomer and the app lock of somebody $name', async ({ name: _, ends, ...options }) => {
  const { newcomer = didNamed('cc'), ...phone } = options;
  const { lifecycle, deps } = await setUp(phone);
  await lifecycle.signOutCurrentIdentity();
  lifecycle.login('google', newcomer);
  await new Promise((resolve) => setTimeout(resolve));
  expect(deps.endAppLock).toHaveBeenCalledTimes(ends ? 1 : 0);
});

test('a removed device signs out only the sign-in that it was seen for, and keeps its keys', async () => {
  const { lifecycle, context, done } = await setUp({ signedIn: A });
  const generation = context.authGeneration();
  expect(await lifecycle.signOutRemovedDevice(A.did, generation - 1)).toBe('stale');
  expect(await lifecycle.signOutRemovedDevice(B.did, generation)).toBe('stale');
  expect(done).toEqual([]);
  expect(await lifecycle.signOutRemovedDevice(A.did, generation)).toBe('switched');
  expect(done).toContain(`suspend ${A.did}`);
  expect(done.join()).not.toMatch(/clear keys|delete/);
  expect(done).not.toContain(`unbind ${A.did}`);
});

test.each<Phone & { name: string; to: Did; result: string; now: string; steps: string[] }>([
  { name: 'an unknown one', to: didNamed('cc'), result: 'unknown', now: A.did, steps: [] },
  { name: 'itself', to: A.did, result: 'same', now: A.did, steps: [] },
  {
    name: 'another',
    to: B.did,
    result: 'ok',
    now: B.did,
    steps: [`unbind ${A.did}`, `load ${B.did}`, `remember ${B.did} BSC`],
  },
  {
    name: 'one without keys',
    to: B.did,
    keys: [A.did],
    result: 'no-session',
    now: A.did,
    steps: [`unbind ${A.did}`, `bind ${A.did}`],
  },
  {
    name: 'another while pushes go on',
    to: B.did,
    unbind: 'retry',
    result: 'push-unbind-failed',
    now: A.did,
    steps: [`unbind ${A.did}`],
  },
])('switching to $name', async ({ to, result, now, steps, ...phone }) => {
  const { lifecycle, context, deps, done } = await setUp({ signedIn: A, ...phone });
  expect(await lifecycle.switchIdentity(to)).toBe(result);
  expect(context.currentIdentity()).toBe(now);
  expect(done).toEqual(steps);
  expect(deps.push.clearNotifications).toHaveBeenCalledTimes(result === 'ok' ? 1 : 0);
});

test('a switch that fails late leaves whoever has signed in meanwhile', async () => {
  const { lifecycle, context, deps } = await setUp({ signedIn: A });
  deps.push.unbind.mockImplementationOnce(async () => {
    lifecycle.login('wallet', B.did);
    return 'retry';
  });
  expect(await lifecycle.switchIdentity(B.did)).toBe('push-unbind-failed');
  expect(context.currentIdentity()).toBe(B.did);
});

test('removing an identity goes on whatever fails', async () => {
  const { lifecycle, context, deps, done, listedDids } = await setUp({
    signedIn: A,
    keys: [A.did],
  });
  deps.deviceSession.clearForDid.mockRejectedValue(new Error('locked'));
  expect(await lifecycle.removeIdentity(didNamed('cc'))).toBe('unknown');
  expect(await lifecycle.removeIdentity(A.did)).toBe('ok');
  expect(listedDids()).toEqual([B.did]);
  expect(context.auth()).toMatchObject({ loggedIn: true, did: B.did });
  expect(done).toEqual([
    `unbind ${A.did}`,
    `ring ${A.did} g1`,
    `remark ${A.did}`,
    'clear current',
    `delete database ${A.did}`,
    `entries ${A.did}`,
    `load ${B.did}`,
    `remember ${B.did} BSC`,
  ]);
});

test('removing an identity that is not signed in leaves the other alone', async () => {
  const { lifecycle, context, done } = await setUp({ signedIn: A });
  const generation = context.currentIdentityGeneration();
  expect(await lifecycle.removeIdentity(B.did)).toBe('ok');
  expect(context.currentIdentityGeneration()).toBe(generation);
  expect(done).not.toContain('clear current');
  // The keys go early: if the removal is interrupted, nobody can use the half-removed identity
  // without signing in again.
  expect(done.slice(0, 3)).toEqual([`unbind ${B.did}`, `clear keys ${B.did}`, `ring ${B.did} g1`]);
});

test('a revocation waits for the load, and spares a login that comes after it', async () => {
  const { lifecycle, deps, done, stored } = await setUp({ signedIn: A });
  const load = createDeferred<void>();
  deps.localAccountDataLoad.mockReturnValue(load.promise);
  const revoked = lifecycle.revokeIdentity();
  lifecycle.login('wallet', B.did);
  await vi.waitFor(() => expect(stored(AUTH_ID_KEY)).toEqual(B));
  expect(stored(AUTH_SESSION_KEY)).toBe(true);
  expect(done.join()).not.toContain('delete database');
  load.resolve();
  await revoked;
  expect(done).toContain(`delete database ${A.did}`);
  expect(done.join()).not.toContain('unbind');
});

test.each([
  { cleanup: 'works', failure: null, result: { kind: 'switched', did: B.did } },
  { cleanup: 'fails', failure: new Error('busy'), result: { kind: 'welcome' } },
])('after a revocation whose cleanup $cleanup', async ({ failure, result }) => {
  const { lifecycle, deps } = await setUp({ signedIn: A });
  if (failure) deps.deleteAccountDb.mockRejectedValue(failure);
  expect(await lifecycle.revokeIdentityAndSwitch(A.did)).toEqual(result);
  expect(deps.deviceSession.clearForDid).toHaveBeenCalledWith(A.did, { strict: true });
});

test('a revocation tells when something is left', async () => {
  const { lifecycle, deps } = await setUp({ signedIn: A });
  deps.deleteAccountDb.mockRejectedValue(new Error('busy'));
  await expect(lifecycle.revokeIdentity()).rejects.toThrow('ERR_REVOKE_LOCAL_CLEANUP');
});

test.each([
  { name: 'revocation', end: 'revokeIdentity', did: A.did },
  { name: 'removal', end: 'removeIdentity', did: A.did },
  { name: 'removal of another identity', end: 'removeIdentity', did: B.did },
] as const)('the next start ends a $name that the app was closed in', async ({ end, did }) => {
  const { lifecycle, context, deps, done, stored, listedDids } = await setUp({ signedIn: A });
  deps.deleteAccountDb.mockReturnValueOnce(new Promise(() => {}));
  void lifecycle[end](did);
  await vi.waitFor(() => expect(deps.deleteAccountDb).toHaveBeenCalled());
  expect(listedDids()).not.toContain(did);
  expect(stored(AUTH_ID_KEY)).toEqual(did === A.did ? undefined : A);

  const next = createAccountLifecycle(context, deps);
  context.assignAuth({ loggedIn: did !== A.did, did: A.did });
  await next.finishCleanups();
  expect(done).toEqual(expect.arrayContaining([`delete database ${did}`, `entries ${did}`]));
  done.length = 0;
  await next.finishCleanups();
  expect(done).toEqual([]);
});

test('the next start deletes the files that a removal had to leave', async () => {
  const { lifecycle, context, deps } = await setUp({ signedIn: A });
  deps.removeMediaFiles.mockRejectedValueOnce(new Error('busy'));
  expect(await lifecycle.removeIdentity(B.did)).toBe('ok');
  await createAccountLifecycle(context, deps).finishCleanups();
  expect(deps.removeMediaFiles.mock.calls).toEqual([[B.did], [B.did]]);
});

const LEFTOVERS_KEY = 'auth.leftovers.v1';
type Lifecycle = ReturnType<typeof createAccountLifecycle>;

test.each<{ name: string; signedIn?: AccountEntry; comeBack(lifecycle: Lifecycle): unknown }>([
  { name: 'signs in', comeBack: ({ login }) => login('google', A.did) },
  { name: 'is switched to', signedIn: B, comeBack: ({ switchIdentity }) => switchIdentity(A.did) },
  { name: 'is still signed in', signedIn: A, comeBack: ({ finishCleanups }) => finishCleanups() },
])('whoever was to be deleted and $name stays at later starts', async ({ signedIn, comeBack }) => {
  const { lifecycle, deps, done } = await setUp(signedIn ? { signedIn } : {});
  await deps.kv.set(LEFTOVERS_KEY, [A.did]);
  await comeBack(lifecycle);
  lifecycle.login('wallet', B.did);
  await lifecycle.finishCleanups();
  expect(done.join()).not.toMatch(/delete database|clear keys|entries/);
});

test('a deletion ends where the identity signs in again, though another has followed', async () => {
  const { lifecycle, deps, done, stored } = await setUp({ signedIn: B });
  await deps.kv.set(LEFTOVERS_KEY, [A.did]);
  const load = createDeferred<void>();
  deps.localAccountDataLoad.mockReturnValue(load.promise);
  const finished = lifecycle.finishCleanups();
  await vi.waitFor(() => expect(done).toContain(`clear keys ${A.did}`));
  lifecycle.login('google', A.did);
  lifecycle.login('wallet', B.did);
  load.resolve();
  await finished;
  expect(done.join()).not.toMatch(/delete database|entries/);
  expect(stored(LEFTOVERS_KEY)).toBeUndefined();
});

test('an identity that is switched to before its removal begins stays', async () => {
  const { lifecycle, deps, done, listedDids } = await setUp({ signedIn: A });
  deps.push.unbind.mockImplementationOnce(async () => {
    lifecycle.login('wallet', B.did);
    return 'done';
  });
  expect(await lifecycle.removeIdentity(B.did)).toBe('unknown');
  expect(listedDids()).toEqual([A.did, B.did]);
  expect(done.join()).not.toContain('clear keys');
});

test('a start that cannot read the keys still signs in, and reads them as soon as it can', async () => {
  const { context, done, lifecycle } = await setUp({ signedIn: A, keys: 'locked' });
  expect(context.auth()).toMatchObject({ loggedIn: true, did: A.did });
  expect(context.currentIdentity()).toBe(A.did);
  context.assignAuth(SIGNED_OUT);
  await lifecycle.hydrateAuth();
  expect(done).toEqual(['deactivate', `restore ${A.did}`, `activate late ${A.did}`]);
});

test('opening an app that a push has started reads nothing again', async () => {
  const { done, lifecycle } = await setUp({ signedIn: A });
  await lifecycle.hydrateAuth();
  expect(done).toEqual([]);
});

test('what a new phone got from the old one waits for a sign-in, as another installation', async () => {
  const { context, deps, lifecycle, listedDids } = await setUp({ signedIn: A, keys: [] });
  expect([context.auth().loggedIn, context.currentIdentity()]).toEqual([false, null]);
  expect(deps.renewInstallation).toHaveBeenCalledOnce();
  expect(await lifecycle.getLocalIdentity()).toEqual(A);
  expect(listedDids()).toEqual([A.did, B.did]);
});

test('a start that cannot read who was signed in keeps the other identities', async () => {
  const { lifecycle, context, deps, stored } = await setUp({});
  deps.kv.get.mockRejectedValueOnce(new Error('locked'));
  await lifecycle.hydrateAuth();
  expect(context.auth().loggedIn).toBe(false);
  lifecycle.login('google', didNamed('cc'));
  await vi.waitFor(() => expect(stored('auth.accounts.v1')).toHaveLength(3));
});

test('a wallet learns its chain once for each sign-in', async () => {
  const { lifecycle, context, deps, stored } = await setUp({
    signedIn: { ...B, method: 'wallet' },
  });
  const told = vi.fn();
  context.subscribeAuth(told);
  const generation = context.authGeneration();
  deps.wallet.syncCreationChain.mockImplementation(async (_did, _known, onChain, isActive) => {
    onChain('BSC');
    await Promise.resolve();
    onChain('Polygon');
    expect(isActive()).toBe(true);
    lifecycle.logout();
    expect(isActive()).toBe(false);
    throw new Error('signed out');
  });
  const refresh = lifecycle.refreshWalletCreationChain();
  expect(lifecycle.refreshWalletCreationChain()).toBe(refresh);
  await refresh;
  expect(told).toHaveBeenCalledTimes(2);
  expect(context.authGeneration()).toBe(generation + 1);
  expect(stored(AUTH_ID_KEY)).toEqual(B);
  await lifecycle.refreshWalletCreationChain();
  expect(deps.wallet.syncCreationChain).toHaveBeenCalledOnce();
});
