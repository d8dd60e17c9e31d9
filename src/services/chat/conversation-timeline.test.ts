import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MessageState } from '@/core/message-state';
import { serverTimeNow } from '@/core/server-clock';
import { createDeferred } from '@/lib/deferred';
import { canonicalDid } from '@/lib/did';
import { loadAllPrefs, upsertPref } from '@/services/account/conv-prefs/conv-pref-dao';
import { type ConversationPref, defaultPref } from '@/services/account/conv-prefs/conv-pref-model';
import { createConvPrefsStore } from '@/services/account/conv-prefs/conv-prefs-store';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { getAccountDb, openAccountDb, withOtherAccountDb } from '@/state/db/account-db';
import { stopQueueClock } from '@/state/db/queue-fixture';
import * as dao from './chat-dao';
import type { ChatMessage } from './chat-records';
import { createConversationTimeline } from './conversation-timeline';
import { createMessageWrites } from './tables/message-writes';

vi.spyOn(console, 'log').mockReturnValue();
vi.spyOn(console, 'info').mockReturnValue();
const warn = vi.spyOn(console, 'warn').mockReturnValue();
beforeEach(stopQueueClock);
afterEach(() => warn.mockClear());

const BEN = canonicalDid('b'.repeat(32));
let identities = 0;
const newDid = () => canonicalDid(String(++identities).padStart(32, '0'));

/**
 * A signed-in identity with a real database and real preferences. `remote` holds changes from other
 * devices.
 */
async function setUp(remote: ConversationPref[] = []) {
  const state = new MessageState();
  const did = newDid();
  await openAccountDb(did);
  Object.assign(state, { ownerDid: did, loaded: true });
  const prefs = createConvPrefsStore({
    repository: { openAccountDb, getAccountDb, loadAllPrefs, upsertPref },
    sync: {
      pullConvPrefs: async ({ apply }) => {
        for (const pref of remote) await apply(pref);
        return { applied: remote.length, skipped: 0, maxOwnerSeq: 0 };
      },
      pushConvPref: async () => true,
      flushPendingPush: async () => 0,
      clearPrefSyncState: () => {},
    },
    serverTimeNow: () => 100,
    applyGroupNotePrefs: async () => {},
  });
  await prefs.loadConvPrefsForDid(did);
  const writes = createMessageWrites(state, {
    ...dao,
    ...{ getAccountDb, serverTimeNow: () => 100, pushLog: () => {} },
  });
  const ports = {
    ...{ ...dao, ...writes, prefs, withOtherAccountDb },
    sessionIdOf: vi.fn(({ did: peer, groupId }, owner) =>
      owner ? `${peer}${groupId ?? ''}` : null,
    ),
    boostNewConvIfPeerBoosted: vi.fn(),
    discardMediaSources: vi.fn(),
    removeDeletedCopies: async () => {},
    ...{ stopConversationFileSends: vi.fn(), noteDeleted: vi.fn() },
    clearNotifications: vi.fn(async () => {}),
    allMyGroups: () => [{ groupId: 'g', muted: true }],
  };
  const timeline = createConversationTimeline(state, ports);
  const add = (id: string, message: Partial<ChatMessage>) => {
    const full = { id: rowId(`${message.ts}`), text: '', fromMe: false, ts: 0, ...message };
    state.replace(id, (entry) => ({ ...entry, messages: [...entry.messages, full] }));
    writes.persistMsg(id, full);
  };
  const stored = async (owner = did) =>
    (await dao.loadChats(await openAccountDb(owner))).map(({ kind, name }) => name ?? kind);
  return { state, did, ports, prefs, add, stored, timeline };
}

test('there is one conversation for each peer and each group', async () => {
  const { state, stored, timeline } = await setUp();
  const direct = timeline.addConversation(BEN, '  ');
  expect(timeline.addConversation(BEN, 'Ben')).toBe(direct);
  const group = timeline.addGroupConversation('g', ' Fans ');
  expect(timeline.addGroupConversation('g', 'Friends', 'privacy')).toBe(group);
  expect(timeline.addGroupConversation('g', '')).toBe(group);
  expect(timeline.conversationIdForGroup('g')).toBe(group);
  expect(timeline.conversationIdForGroup('h')).toBeUndefined();
  expect(state.conversations).toMatchObject([
    { id: group, kind: 'privacy', did: '', groupId: 'g', name: 'Fans' },
    { id: direct, did: BEN },
  ]);
  expect(state.conversations[1]).not.toHaveProperty('name');

  timeline.updateRemark(group, 'Crew');
  expect((await stored()).sort()).toEqual(['Crew', 'direct']);
});

test('an unchanged name is written only when the last write has failed', async () => {
  const { state, ports, timeline } = await setUp();
  const id = timeline.addConversation(BEN, 'Ben');
  const persist = vi.spyOn(state, 'persistConversation');
  timeline.updateRemark(id, ' Ben ');
  expect(persist).not.toHaveBeenCalled();
  ports.hasConversationWrite = () => false;
  timeline.updateRemark(id, 'Ben');
  expect(persist).toHaveBeenCalledOnce();
});

test('a removed conversation takes along what the last pull brings', async () => {
  const { state, did, ports, prefs, add, stored, timeline } = await setUp();
  const id = timeline.addConversation(BEN);
  prefs.setHidden(BEN, true);
  timeline.setCatchUpBeforeDelete(async () => {
    add(id, { ts: 7 });
    timeline.reviveConv(id);
    throw new Error('offline');
  });
  state.activeConversationId = id;
  timeline.removeConversation(id);
  expect(state.activeConversationId).toBeNull();
  expect(ports.stopConversationFileSends).toHaveBeenCalledWith(did, id);
  expect(ports.clearNotifications).toHaveBeenCalledExactlyOnceWith(BEN);
  await vi.waitFor(() => expect(state.conversations).toEqual([]));
  expect(ports.discardMediaSources).toHaveBeenCalledWith(
    id,
    [expect.objectContaining({ ts: 7 })],
    did,
  );
  expect(await stored()).toEqual([]);
  expect(prefs.isConvVisible(BEN)).toBe(false);
  expect(warn.mock.lastCall?.[0]).toContain('删除前追平游标失败');

  const next = timeline.addConversation(BEN);
  await vi.waitFor(() => {
    timeline.reviveConv(next);
    expect(prefs.isConvVisible(BEN)).toBe(true);
  });
});

test.each([
  { by: 'oneself', fromMe: true },
  { by: 'the peer', fromMe: false },
])(
  'a removal waits for a connection to delete all but what $by wrote since',
  async ({ fromMe }) => {
    const { state, did, prefs, add, timeline } = await setUp();
    const stored = async () => {
      const db = await openAccountDb(did);
      const [chat] = await dao.loadChats(db);
      const row = await db.getFirstAsync('SELECT last_preview, unread FROM conversation');
      return { row, texts: chat?.messages.map(({ text }) => text) };
    };
    const id = timeline.addConversation(BEN);
    // Removing the conversation must delete this message too, although the phone's clock was ahead
    // when it was written.
    add(id, { ts: serverTimeNow() + 3_600_000, fromMe: true });
    add(id, { ts: 1, text: 'secret' });
    state.persistConversation(id);
    const online = createDeferred<void>();
    timeline.setCatchUpBeforeDelete(() => online.promise);
    prefs.setDeleted(BEN, true);
    timeline.removeConversation(id);
    // Removing the conversation must delete its messages at once, because the app may end at any
    // time.
    expect(await stored()).toEqual({ texts: [], row: { last_preview: null, unread: 0 } });

    add(id, { ts: 3, text: 'comes late' });
    add(id, { ts: serverTimeNow(), fromMe, text: 'Once more' });
    online.resolve();
    await vi.waitFor(() => expect(state.conversations[0]?.messages).toHaveLength(1));
    expect(await stored()).toMatchObject({
      ...{ texts: ['Once more'], row: { last_preview: 'Once more' } },
    });
    expect(prefs.isConvVisible(BEN)).toBe(!fromMe);
  },
);

test('a removal ends in the database where it began', async () => {
  const { state, did, add, stored, timeline } = await setUp();
  const id = timeline.addConversation(BEN);
  const other = newDid();
  timeline.setCatchUpBeforeDelete(async () => {
    add(id, { ts: 7 });
    await openAccountDb(other);
    state.ownerDid = other;
  });
  timeline.removeConversation(id);
  await vi.waitFor(async () => expect(await stored(did)).toEqual([]));
  expect(state.conversations).toHaveLength(1);
  expect(await dao.hasMessage(await openAccountDb(did), rowId('7'))).toBe(false);
});

test('members can still get into a group whose chat they removed', async () => {
  const { state, add, stored, timeline } = await setUp();
  const [left = '', own = ''] = ['h', 'g'].map((groupId) => {
    const id = timeline.addGroupConversation(groupId, `Fans of ${groupId}`);
    add(id, { id: rowId(`${groupId}1`), ts: 1 });
    timeline.removeConversation(id);
    return id;
  });
  await vi.waitFor(() => expect(state.conversations.map(({ id }) => id)).not.toContain(left));
  expect(state.conversations).toMatchObject([{ id: own, name: 'Fans of g', messages: [] }]);
  expect(await stored()).toEqual(['Fans of g']);
});

test('only a group without any message is dropped', async () => {
  const { state, add, timeline } = await setUp();
  const id = timeline.addGroupConversation('g', 'Fans');
  expect(await timeline.removeGroupConversationIfEmpty('h')).toBe(false);
  add(id, { ts: 1 });
  expect(await timeline.removeGroupConversationIfEmpty('g')).toBe(false);
  state.replace(id, (entry) => ({ ...entry, messages: [] }));
  expect(await timeline.removeGroupConversationIfEmpty('g')).toBe(false);

  timeline.addGroupConversation('h', 'New');
  expect(await timeline.removeGroupConversationIfEmpty('h')).toBe(true);
  await vi.waitFor(() => expect(state.conversations).toHaveLength(1));
});

test('a mute lies in the preferences, and the old flag goes', async () => {
  const { state, prefs, timeline } = await setUp();
  const id = timeline.addConversation(BEN);
  state.replace(id, (entry) => ({ ...entry, muted: true }));
  timeline.setConversationMuted(id, true, 500);
  expect(prefs.getPref(BEN)).toMatchObject({ muted: true, muteUntil: 500 });
  expect(state.conversations[0]?.muted).toBe(false);

  const later = timeline.addConversation(newDid());
  state.ownerDid = null;
  timeline.setConversationMuted(later, true);
  expect(timeline.conversationSessionId(later)).toBeNull();
  expect(warn).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('owner=NULL'));
});

test('what other devices have read is read here, and old settings move to the preferences', async () => {
  const remote = [{ ...defaultPref(BEN), readWatermark: 5, version: 1 }];
  const { state, did, prefs, add, timeline } = await setUp(remote);
  const direct = timeline.addConversation(BEN);
  for (const ts of [4, 5, 6]) add(direct, { ts });
  const group = timeline.addGroupConversation('g', 'Fans');
  state.replace(group, (entry) => ({ ...entry, lastReadTs: 9 }));

  await timeline.afterAccountLoaded(did, Promise.reject(new Error('chats')), Promise.resolve());
  expect(state.conversations[1]).toMatchObject({ lastReadTs: 5, unread: 1 });
  expect(prefs.getPref('g')).toMatchObject({ muted: true, readWatermark: 9 });

  const before = prefs.getSnapshot();
  await timeline.migrateLegacyPrefs([{ groupId: 'g', muted: true }]);
  expect(prefs.getSnapshot()).toBe(before);
  // This marks the conversation as unread. Pinning it on another device must not undo that.
  state.replace(direct, (entry) => ({ ...entry, lastReadTs: 3 }));
  remote[0] = { ...defaultPref(BEN), pinned: true, readWatermark: 5, version: 2 };
  remote[1] = { ...defaultPref('h'), readWatermark: 5, version: 1 };
  await timeline.refreshAccountConvPrefs(did);
  expect(state.conversations[1]).toMatchObject({ lastReadTs: 3 });
  timeline.addGroupConversation('h', 'Read there before it came here');
  expect(state.conversations[0]).toMatchObject({ lastReadTs: 5 });
});

test('an old mute moves to the preferences only once, so that the user can end it', async () => {
  const { state, did, prefs, timeline } = await setUp();
  const load = () => timeline.afterAccountLoaded(did, Promise.resolve(), Promise.resolve());
  const direct = timeline.addConversation(BEN);
  state.replace(direct, (entry) => ({ ...entry, muted: true }));
  timeline.addGroupConversation('g', 'Fans');
  await load();
  const mutes = () => [BEN, 'g'].map((session) => prefs.isConvMuted(session));
  expect(mutes()).toEqual([true, true]);
  for (const session of [BEN, 'g']) prefs.setMuted(session, false);
  await load();
  expect(mutes()).toEqual([false, false]);
});

test('what was sent just before the app ended is no draft any more', async () => {
  const { did, prefs, add, timeline } = await setUp();
  const drafts = [
    { text: 'sent ', updatedAt: 5 },
    { text: 'gesendet', updatedAt: 5 },
    { text: 'sent', updatedAt: 7 },
    { text: 'another', updatedAt: 5 },
  ];
  const peers = drafts.map((draft) => {
    const peer = newDid();
    const originalText = draft.text === 'gesendet' ? draft.text : undefined;
    add(timeline.addConversation(peer), { ts: 6, fromMe: true, text: 'sent', originalText });
    prefs.setDraft(peer, draft);
    return peer;
  });
  await timeline.afterAccountLoaded(did, Promise.resolve(), Promise.resolve());
  const left = peers.map((peer) => prefs.getPref(peer).draft);
  expect(left).toEqual([undefined, undefined, ...drafts.slice(2)]);
});
