import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { ServiceError } from '@/services/http/service-error';
import type { AccountDb } from '@/state/db/create-account-db';
import { mergeRemote, toConvPref } from './conv-pref-merge';
import { type ConversationPref, defaultPref, type SyncedField } from './conv-pref-model';
import type { ConvPref } from './conv-pref-requests';
import { createPrefSync } from './create-conv-pref-sync';

const ME = canonicalDid('00112233445566778899aabbccddeeff');
const SESSION = 'a'.repeat(64);
const pref = (fields: Partial<ConversationPref> = {}) => ({ ...defaultPref(SESSION), ...fields });

/**
 * A phone and the server that stores its settings. The server only accepts records that are newer
 * than its own.
 */
function setUp({ held, local, cursors = new Map<string, string>() }: Partial<Phone> = {}) {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const state: Phone = { held: held && { ...held }, local, cursors };
  const prefs = {
    read: () => state.local,
    apply: vi.fn(async (next: ConversationPref) => {
      state.local = next;
    }),
  };
  let db = {} as AccountDb;
  const putConvPref = vi.fn(async (next: ConvPref) => {
    if (state.held && next.version <= state.held.version) {
      throw new ServiceError('ERR_STALE_VERSION', '', 412);
    }
    state.held = next;
  });
  const notifyMuteCommitted = vi.fn(async () => {});
  const sync = createPrefSync({
    repository: {
      getAccountDb: () => db,
      readCursor: async (_, scope) => ({ cursor: state.cursors.get(scope) ?? null }),
      writeCursor: async (_, scope, cursor) => void state.cursors.set(scope, cursor),
    },
    getConvPref: async () => ({ pref: state.held, found: state.held !== undefined }),
    listAllConvPrefs: async () => ({ prefs: state.held ? [state.held] : [], maxOwnerSeq: 9 }),
    putConvPref,
    serverTimeNow: () => 100,
    notifyMuteCommitted,
  });
  const change = (fields: Partial<ConversationPref>) => {
    state.local = { ...(state.local ?? pref()), ...fields };
    return sync.pushConvPref(SESSION, Object.keys(fields) as SyncedField[], prefs, ME);
  };
  const switchIdentity = () => {
    db = {} as AccountDb;
  };
  return { ...{ state, prefs, sync, putConvPref, notifyMuteCommitted, change, switchIdentity } };
}

interface Phone {
  held: ConvPref | undefined;
  local: ConversationPref | undefined;
  cursors: Map<string, string>;
}

test.each([
  ['nothing here', undefined, { version: 1 }, { pinned: true, readWatermark: 5 }],
  [
    'an older record here',
    { version: 1, readWatermark: 9, hidden: true },
    { version: 2 },
    { pinned: true, readWatermark: 9, hidden: true },
  ],
  ['the same version', { version: 2 }, { version: 2 }, 'same-version'],
  ['a newer record here', { version: 3 }, { version: 2 }, 'local-newer'],
])('a record of the store meets %s', (_, local, remote, result) => {
  const merged = mergeRemote(
    local && pref(local),
    { sessionId: SESSION, pinned: true, muted: false, readWatermark: 5, updatedAt: 1, ...remote },
    pref(),
  );
  if (typeof result === 'string') expect(merged).toEqual({ action: 'skip', reason: result });
  else expect(merged).toMatchObject({ action: 'apply', pref: { ...result, ...remote } });
});

test('another device was quicker: its changes stay, and those made here come on top', async () => {
  const { state, change, notifyMuteCommitted } = setUp({
    held: toConvPref(pref({ pinned: true, pinnedAt: 3, readWatermark: 4, version: 7 })),
    local: pref({ version: 5 }),
  });
  expect(await change({ readWatermark: 8 })).toBe(true);
  expect(state.held).toMatchObject({ pinned: true, pinnedAt: 3, readWm: 8, version: 8 });
  expect(state.local).toMatchObject({ pinned: true, readWatermark: 8, version: 8 });
  expect(notifyMuteCommitted).not.toHaveBeenCalled();
});

test('what failed is sent again, also by the next start, and then announced once', async () => {
  const first = setUp();
  first.putConvPref.mockRejectedValue(new CodedError('ERR_NETWORK'));
  expect(await first.change({ muted: true })).toBe(false);
  expect(await first.sync.flushPendingPush(first.prefs, ME)).toBe(0);

  const { state, sync, prefs, notifyMuteCommitted } = setUp(first.state);
  expect(await sync.flushPendingPush(prefs, ME)).toBe(1);
  expect(state.held).toMatchObject({ muted: true, version: 1 });
  expect(notifyMuteCommitted).toHaveBeenCalledExactlyOnceWith(ME);
  expect(await sync.flushPendingPush(prefs, ME)).toBe(0);
});

test('a pull brings in other changes, but not over those that are still to be sent', async () => {
  const { sync, state, putConvPref, prefs, change } = setUp();
  putConvPref.mockRejectedValueOnce(new CodedError('ERR_NETWORK'));
  await change({ muted: true });
  state.held = toConvPref(pref({ pinned: true, pinnedAt: 3, version: 4 }));

  const pulled = await sync.pullConvPrefs(prefs, ME);
  expect(pulled).toEqual({ applied: 1, skipped: 0, maxOwnerSeq: 9 });
  expect(state.local).toMatchObject({ muted: true, pinned: true, version: 4 });
  expect(state.cursors.get('conv_pref')).toBe('9');
  expect(await sync.flushPendingPush(prefs, ME)).toBe(1);
  expect(state.held).toMatchObject({ muted: true, pinned: true, version: 5 });
});

test('a store that was behind a false number is read from the beginning', async () => {
  const { sync, state, prefs } = setUp({
    held: toConvPref(pref({ muted: true, version: 4 })),
    local: pref({ version: Number.MAX_SAFE_INTEGER }),
    cursors: new Map([['conv_pref', '99']]),
  });
  await sync.pullConvPrefs(prefs, ME);
  expect(state.local).toMatchObject({ muted: true, version: 4 });
  expect(state.cursors.get('conv_pref')).toBe('9');
});

test('a read mark from the future counts as one of now', async () => {
  const held = toConvPref(pref({ readWatermark: Number.MAX_SAFE_INTEGER, version: 1 }));
  const { sync, state, prefs } = setUp({ held });
  await sync.pullConvPrefs(prefs, ME);
  expect(state.local?.readWatermark).toBeLessThan(Date.now() + 60_000);
});

test('a pull that could not be stored begins at the same place again', async () => {
  const { sync, state, prefs } = setUp({ held: toConvPref(pref({ version: 1 })) });
  prefs.apply.mockRejectedValue(new Error('disk full'));
  await expect(sync.pullConvPrefs(prefs, ME)).rejects.toThrow('disk full');
  expect(state.cursors.has('conv_pref')).toBe(false);
});

test.each(['cleared', 'switched'])('nothing is done for an identity that is %s', async (how) => {
  const { sync, putConvPref, notifyMuteCommitted, change, switchIdentity } = setUp();
  let answer = () => {};
  putConvPref.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  const running = change({ muted: true });
  await vi.waitFor(() => expect(putConvPref).toHaveBeenCalled());
  const waiting = change({ pinned: true });
  if (how === 'cleared') sync.clearPrefSyncState();
  else switchIdentity();
  answer();
  await running;
  expect(await waiting).toBe(false);
  expect(putConvPref).toHaveBeenCalledOnce();
  expect(notifyMuteCommitted).not.toHaveBeenCalled();
});
