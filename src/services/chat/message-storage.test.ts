import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MessageState } from '@/core/message-state';
import { canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { showCallNotice } from '@/services/call/device-store/call-notice';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { getAccountDb, openAccountDb } from '@/state/db/account-db';
import { stopQueueClock } from '@/state/db/queue-fixture';
import { didNamed } from '../../../test/did-named';
import * as dao from './chat-dao';
import type { ChatMessage, Conversation } from './chat-records';
import { frameMention } from './codecs/mentions';
import { createLoadBackTo } from './device-store/load-back-to';
import { createMessageStorage, type MessageStoragePorts } from './message-storage';

vi.mock('@/services/call/device-store/call-notice', () => ({ showCallNotice: vi.fn() }));

vi.spyOn(console, 'log').mockReturnValue();
const warn = vi.spyOn(console, 'warn').mockReturnValue();
beforeEach(stopQueueClock);
afterEach(() => {
  warn.mockClear();
  vi.useRealTimers();
});

const PEER = canonicalDid('f'.repeat(32));
let identities = 0;
const newDid = () => canonicalDid(String(++identities).padStart(32, '0'));

/** The storage right after the app's start, with a real database. */
function start(replaced: Partial<MessageStoragePorts> = {}) {
  const state = new MessageState();
  const ports = {
    ...dao,
    ...{ getAccountDb, openAccountDb },
    daoLoadOlder: vi.fn<MessageStoragePorts['daoLoadOlder']>((db, id, oldest, until) =>
      dao.loadOlderMessages(db, id, dao.cursorOf(oldest), until),
    ),
    serverTimeNow: vi.fn(() => 50_000),
    resetAvatarDisplayCache: vi.fn(),
    loadAvatarDisplayCache: async () => {},
    timedHydrate: ((_name, step) => step()) as MessageStoragePorts['timedHydrate'],
    markHydrateOffset: vi.fn(),
    resumeOutbox: vi.fn(async () => {}),
    pushLog: vi.fn(),
  };
  return { state, ports, ...createMessageStorage(state, { ...ports, ...replaced }) };
}

const chat = (id: string, rest: Partial<Conversation> = {}): Conversation => ({
  ...{ id, did: PEER, unread: 0, muted: false, messages: [], hasMore: false },
  ...rest,
});
const text = (id: string, ts: number, rest: Partial<ChatMessage> = {}): ChatMessage => ({
  ...{ id: rowId(id), ts, text: id, fromMe: false },
  ...rest,
});

/** Changes memory first and then writes, like the code that receives messages. */
function add({ state, persistMsg }: ReturnType<typeof start>, id: string, message: ChatMessage) {
  if (!state.conversations.some((entry) => entry.id === id)) {
    state.conversations = [chat(id), ...state.conversations];
  }
  state.replace(id, (entry) => ({ ...entry, messages: [...entry.messages, message] }));
  void persistMsg(id, message, true);
  state.persistConversation(id);
}

test('a conversation is written and shown on demand, while the batch of another goes on', async () => {
  const did = newDid();
  const { state, loadChatForDid, persistMsg } = start();
  await loadChatForDid(did);
  const changed = vi.fn();
  state.subscribe(changed);
  state.beginMergeBatch();
  const peers = { a: didNamed('a'), b: didNamed('b'), group: NOBODY };
  for (const [id, peer] of Object.entries(peers)) {
    const message = text(id, 1);
    state.conversations = [...state.conversations, chat(id, { did: peer })];
    state.replace(id, (entry) => ({ ...entry, messages: [message] }));
    void persistMsg(id, message, true);
  }
  const db = await openAccountDb(did);
  const written = () => Promise.all(Object.keys(peers).map((id) => dao.hasMessage(db, rowId(id))));

  state.flushMergeBatch([didNamed('b')]);
  expect(changed).toHaveBeenCalledOnce();
  expect(await written()).toEqual([false, true, true]);
  state.endMergeBatch();
  expect(await written()).toEqual([true, true, true]);
});

test('what was written is there after a restart', async () => {
  const did = newDid();
  const before = start();
  expect(before.isPersistReady()).toBe(false);
  await before.loadChatForDid(did);
  expect(before.isPersistReady()).toBe(true);
  add(before, 'a', text('1', 1));
  before.state.beginMergeBatch();
  add(before, 'new in a batch', text('2', 2, { fromMe: true, status: 'translating' }));
  add(before, 'a', text('3', 3));
  before.state.endMergeBatch();
  before.persistDelMsg('a', rowId('1'));

  const after = start();
  await after.loadChatForDid(did);
  expect(after.state).toMatchObject({ loading: false, loaded: true, ownerDid: did });
  expect(after.ports.resumeOutbox).toHaveBeenCalledOnce();
  const loaded = after.state.conversations.map(({ id, messages }) => [id, messages]);
  expect(loaded).toEqual([
    ['a', [text('3', 3)]],
    ['new in a batch', [text('2', 2, { fromMe: true, status: 'translateFailed' })]],
  ]);
  expect(warn).not.toHaveBeenCalled();
});

test('unread messages are counted anew, as the app may have ended before it had written their number', async () => {
  const did = newDid();
  const db = await openAccountDb(did);
  const messages = [text('x', 3), text('y', 5)];
  const chats = [
    chat('uncounted', { messages }),
    chat('miscounted', {
      unread: 45,
      messages: messages.map((entry) => ({ ...entry, id: rowId(`u${entry.id}`) })),
    }),
  ];
  for (const entry of chats) {
    await dao.upsertConversation(db, entry, 1);
    for (const message of entry.messages) await dao.upsertMessage(db, entry.id, message);
  }
  const { state, loadChatForDid, hasConversationWrite } = start();
  await loadChatForDid(did);
  const counts = state.conversations.map(({ id, unread, lastReadTs }) => [id, unread, lastReadTs]);
  expect(counts).toEqual([
    ['uncounted', 2, 0],
    ['miscounted', 2, 0],
  ]);
  expect(state.conversations.every(hasConversationWrite)).toBe(true);
});

test('chats that cannot be read are neither gone nor made anew', async () => {
  const did = newDid();
  const before = start();
  await before.loadChatForDid(did);
  add(before, 'a', text('1', 1));

  vi.useFakeTimers();
  const loadChats = vi.fn(dao.loadChats);
  for (let time = 0; time < 4; time += 1) loadChats.mockRejectedValueOnce(new Error('I/O error'));
  const after = start({ loadChats });
  void after.loadChatForDid(did);
  await vi.advanceTimersByTimeAsync(5000);
  expect(after.state).toMatchObject({ loaded: false, conversations: [] });
  expect(showCallNotice).toHaveBeenCalledOnce();
  after.state.conversations = [chat('begun', { messages: [text('2', 2)] })];
  await vi.advanceTimersByTimeAsync(5000);
  expect(after.state.conversations).toMatchObject([
    { id: 'a', messages: [{ id: '1' }, { id: '2' }] },
  ]);
});

test('what is written before the database was read comes later, and the log tells', async () => {
  const storage = start();
  const { state, ports, loadChatForDid } = storage;
  const did = newDid();
  const loading = loadChatForDid(did);
  add(storage, 'a', text('1', 1));
  add(storage, 'a', text('2', 2));
  expect(ports.pushLog).toHaveBeenCalledOnce();
  expect(ports.pushLog.mock.lastCall).toMatchObject([
    ...['receive', 'warn', expect.stringContaining('not persisting')],
    { ctx: { owner: 'set', loading: 'true' } },
  ]);
  ports.serverTimeNow.mockReturnValue(60_001);
  storage.persistMsg('a', text('3', 3));
  expect(ports.pushLog).toHaveBeenCalledTimes(2);
  await loading;
  expect(state.conversations).toMatchObject([{ id: 'a', messages: [{ id: '1' }, { id: '2' }] }]);

  const after = start();
  await after.loadChatForDid(did);
  expect(after.state.conversations).toMatchObject([
    { id: 'a', messages: [{ id: '1' }, { id: '2' }] },
  ]);
});

test('what comes in while the database is read joins the stored talk', async () => {
  const did = newDid();
  const before = start();
  await before.loadChatForDid(did);
  add(before, 'stored', text('1', 1));
  add(before, 'stored', text('3', 3));

  const storage = start();
  const { state, loadChatForDid } = storage;
  // A push wakes the app while the user opens it, so the conversations are loaded twice at once.
  void loadChatForDid(did);
  add(storage, 'begun', text('2', 2));
  const loading = loadChatForDid(did);
  add(storage, 'begun', text('3', 3, { text: 'a copy' }));
  add(storage, 'begun', text('4', 4));
  await loading;
  expect(state.conversations).toMatchObject([{ id: 'stored', unread: 4 }]);
  // Changes under the conversation's former id must still reach it.
  state.replace('begun', (entry) => ({ ...entry, messages: [...entry.messages, text('5', 5)] }));
  void storage.persistMsg('begun', text('5', 5));
  const all = ['1', '2', '3', '4', '5'].map((id, index) => text(id, index + 1));
  expect(state.conversations).toMatchObject([{ id: 'stored', messages: all }]);

  const after = start();
  await after.loadChatForDid(did);
  expect(after.state.conversations).toMatchObject([{ id: 'stored', messages: all }]);
});

test('unread messages count that are not in memory', async () => {
  const did = newDid();
  const before = start();
  await before.loadChatForDid(did);
  const missed = { result: 'missed', mediaType: 'audio', durationMs: 0 } as const;
  const uncounted: Partial<ChatMessage>[] = [
    { fromMe: true },
    { system: true },
    { call: { ...missed, result: 'rejected' } },
    { call: { ...missed, handled: true } },
  ];
  for (let ts = 1; ts <= 50; ts += 1) add(before, 'a', text(`${ts}`, ts, uncounted[ts - 6]));
  const mention = frameMention('@Ben', [{ did: 'did:zq:ben', start: 0, end: 4 }]);
  add(before, 'a', text('mention', 15, { text: mention }));
  state(before, { lastReadTs: 1, kind: 'group', did: NOBODY });

  const storage = start();
  await storage.loadChatForDid(did);
  const unread = () => storage.state.conversations[0]?.unread;
  await expect.poll(unread).toBe(46);
  const mentions = () => storage.state.conversations[0]?.mentionsBefore;
  await expect.poll(mentions).toMatchObject([{ id: 'mention', text: mention }]);
  // An old message arrives late. It stays in the database until its page is loaded.
  void storage.persistMsg('a', text('late', 3), true);
  storage.persistConv('a');
  await expect.poll(unread).toBe(47);
  await storage.loadOlderMessages('a');
  expect(unread()).toBe(47);
  expect(storage.state.conversations[0]?.messages).toHaveLength(52);
});

/** Changes a conversation without changing its messages. */
function state({ state, persistConv }: ReturnType<typeof start>, change: Partial<Conversation>) {
  state.replace('a', (entry) => ({ ...entry, ...change }));
  persistConv('a');
}

test('a long catch-up leaves the newest in memory, and everything counts as unread', async () => {
  const { state, loadChatForDid, loadOlderMessages, persistMsg } = start();
  await loadChatForDid(newDid());
  state.activeConversationId = 'open';
  for (const id of ['open', 'closed']) {
    const messages = Array.from({ length: 600 }, (_, ts) => text(`${id} ${ts}`, ts + 1));
    state.conversations = [chat(id, { messages }), ...state.conversations];
    state.beginMergeBatch();
    for (const message of messages) void persistMsg(id, message, true);
    state.persistConversation(id);
    state.endMergeBatch();
  }
  const find = (name: string) => state.conversations.find(({ id }) => id === name);
  const texts = () => find('closed')?.messages.map((message) => message.text) ?? [];
  await vi.waitFor(() => expect(texts().length).toBeLessThan(600));
  expect(find('closed')).toMatchObject({ hasMore: true, unread: 600 });
  expect(find('open')?.messages).toHaveLength(600);

  await loadOlderMessages('closed');
  const count = texts().length;
  expect(texts()).toEqual(Array.from({ length: count }, (_, at) => `closed ${600 - count + at}`));
  expect(find('closed')?.unread).toBe(600);
});

test('a page that is higher than what has come gets the next ones at once', async () => {
  const did = newDid();
  const storage = start();
  await storage.loadChatForDid(did);
  storage.state.beginMergeBatch();
  for (let ts = 1; ts <= 100; ts += 1) add(storage, 'a', text(`${ts}`, ts));
  storage.state.endMergeBatch();
  await storage.isAllWritten();

  const { state, loadChatForDid, loadOlderMessages } = start();
  await loadChatForDid(did);
  state.subscribe(() => void loadOlderMessages('a'));
  await loadOlderMessages('a');
  await expect.poll(() => state.conversations[0]?.messages.length).toBe(100);
});

test('a look far back takes one read, and memory lets go of it afterwards', async () => {
  const did = newDid();
  const storage = start();
  const { state, ports, loadChatForDid, loadOlderMessages, leaveNewest } = start();
  await storage.loadChatForDid(did);
  storage.state.beginMergeBatch();
  for (let ts = 1; ts <= 2000; ts += 1) add(storage, 'a', text(`${ts}`, ts));
  storage.state.endMergeBatch();
  await storage.isAllWritten();

  await loadChatForDid(did);
  const texts = () => state.conversations[0]?.messages.map(({ id }) => Number(id)) ?? [];
  const loadBackTo = createLoadBackTo(state, loadOlderMessages);
  expect(await loadBackTo('a', rowId('500'))).toBe(true);
  expect(ports.daoLoadOlder).toHaveBeenCalledOnce();
  expect(texts()).toEqual(Array.from({ length: 1531 }, (_, at) => 470 + at));
  leaveNewest('a');
  expect(texts()[0]).toBe(1901);
  await loadOlderMessages('a');
  expect(texts()[0]).toBe(1871);
});

test('a long catch-up leaves nothing out of memory that is not written yet', async () => {
  const did = newDid();
  const upsertMessages = vi.fn(dao.upsertMessages);
  const { state, loadChatForDid, persistMsg } = start({ upsertMessages });
  await loadChatForDid(did);
  const db = await openAccountDb(did);
  const peers = ['going on', 'failed'] as const;
  const messages = (id: string) =>
    Array.from({ length: 600 }, (_, ts) => text(`${id} ${ts}`, ts + 1));
  const take = (id: string, from: number, to: number) => {
    state.replace(id, (entry) => ({ ...entry, messages: messages(id).slice(0, to) }));
    for (const message of messages(id).slice(from, to)) void persistMsg(id, message, true);
    state.persistConversation(id);
  };
  state.conversations = peers.map((id) => chat(id, { did: didNamed(id) }));
  const loaded = () => state.conversations.map((entry) => entry.messages.length);

  state.beginMergeBatch();
  for (const id of peers) take(id, 0, 300);
  upsertMessages
    .mockImplementationOnce(dao.upsertMessages)
    .mockRejectedValueOnce(new Error('full'));
  // Starts to save the first 300 messages of each chat before the others arrive.
  state.flushMergeBatch(peers.map(didNamed));
  for (const id of peers) take(id, 300, 600);
  expect(await dao.hasMessage(db, rowId('going on 0'))).toBe(true);
  expect(loaded()).toEqual([600, 600]);

  state.endMergeBatch();
  await vi.waitFor(() => expect(loaded()).toEqual([100, 600]));
  expect(await dao.hasMessage(db, rowId('failed 599'))).toBe(true);
  expect(state.conversations[0]?.unread).toBe(600);
  expect(loaded()).toEqual([100, 600]);
});

test('what finds no space on the disk is written once there is some', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const did = newDid();
  const full = new Error('database or disk is full');
  const upsertMessages = vi.fn(dao.upsertMessages).mockRejectedValueOnce(full);
  const replaceMessageRow = vi.fn(dao.replaceMessageRow).mockRejectedValueOnce(full);
  const upsertConversation = vi.fn(dao.upsertConversation);
  const storage = start({ upsertMessages, replaceMessageRow, upsertConversation });
  const { state, loadChatForDid, persistReplacement, isAllWritten } = storage;
  await loadChatForDid(did);
  add(storage, 'a', text('own', 3));
  state.beginMergeBatch();
  for (const ts of [1, 2]) add(storage, 'a', text(`${ts}`, ts));
  state.endMergeBatch();
  const sent = text('dev:1', 3);
  state.replace('a', (entry) => ({
    ...entry,
    messages: [...entry.messages.filter(({ id }) => id !== 'own'), sent],
  }));
  persistReplacement('a', rowId('own'), sent);
  upsertConversation.mockRejectedValueOnce(full);
  state.conversations = [...state.conversations, chat('b', { messages: [text('4', 4)] })];
  void storage.persistMsg('b', text('4', 4), true);
  expect(await isAllWritten()).toBe(false);

  await vi.advanceTimersByTimeAsync(10_000);
  await vi.waitFor(async () => expect(await isAllWritten()).toBe(true));
  const after = start();
  await after.loadChatForDid(did);
  const stored = after.state.conversations.map(({ messages }) => messages.map(({ id }) => id));
  expect(stored).toEqual([['4'], ['1', '2', 'dev:1']]);
});

test('a message that cannot be written takes none of those along that came with it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const did = newDid();
  const upsertMessage: typeof dao.upsertMessage = async (db, id, message, isNew) => {
    if (message.id === 'bad') throw new Error('constraint failed');
    return dao.upsertMessage(db, id, message, isNew);
  };
  const upsertMessages = vi.fn(dao.upsertMessages).mockRejectedValueOnce(new Error('constraint'));
  const storage = start({ upsertMessages, upsertMessage });
  await storage.loadChatForDid(did);
  storage.state.beginMergeBatch();
  for (const id of ['1', 'bad', '2']) add(storage, 'a', text(id, 1));
  storage.state.endMergeBatch();
  expect(await storage.isAllWritten()).toBe(false);

  await vi.advanceTimersByTimeAsync(10_000);
  await vi.waitFor(async () => expect(await storage.isAllWritten()).toBe(true));
  const after = start();
  await after.loadChatForDid(did);
  expect(after.state.conversations[0]?.messages.map(({ id }) => id)).toEqual(['1', '2']);
});

test('what is deleted before it could be written never comes back', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const did = newDid();
  const full = new Error('database or disk is full');
  const replaceMessageRow = vi.fn(dao.replaceMessageRow).mockRejectedValueOnce(full);
  const deleteMessage = vi.fn(dao.deleteMessage);
  const storage = start({ replaceMessageRow, deleteMessage });
  const { state, loadChatForDid, persistReplacement, persistDelMsg, isAllWritten } = storage;
  await loadChatForDid(did);
  const remove = (gone: string) => {
    const messages = state.conversations[0]?.messages.filter(({ id }) => id !== gone) ?? [];
    state.replace('a', (entry) => ({ ...entry, messages }));
    persistDelMsg('a', rowId(gone));
  };
  for (const id of ['kept', 'stored', 'own']) add(storage, 'a', text(id, 1));
  state.beginMergeBatch();
  add(storage, 'a', text('new', 2));
  remove('new');
  state.endMergeBatch();

  state.replace('a', (entry) => ({ ...entry, messages: [text('kept', 1), text('dev:1', 3)] }));
  persistReplacement('a', rowId('own'), text('dev:1', 3));
  expect(await isAllWritten()).toBe(false);
  deleteMessage.mockRejectedValueOnce(full);
  remove('stored');
  remove('dev:1');
  await vi.waitFor(() => expect(warn).toHaveBeenCalledTimes(2));
  await vi.advanceTimersByTimeAsync(10_000);
  await vi.waitFor(async () => expect(await isAllWritten()).toBe(true));
  const after = start();
  await after.loadChatForDid(did);
  expect(after.state.conversations[0]?.messages.map(({ id }) => id)).toEqual(['kept']);
});

test('a number that was used before costs no text, however long ago that was', async () => {
  const did = newDid();
  const db = await openAccountDb(did);
  const key = 'ab'.repeat(32);
  for (const id of ['a', 'other']) await dao.upsertConversation(db, chat(id), 1);
  const earlier = Array.from({ length: 40 }, (_, index) => text(`${key}:${index + 1}`, index + 1));
  await dao.upsertMessages(db, 'a', earlier, true);
  await dao.upsertMessage(db, 'other', text(`${key}:41`, 1, { text: 'forged' }));

  const before = start();
  await before.loadChatForDid(did);
  // Two new messages whose numbers older ones already have: 1 in this chat, and 41 in another one.
  // Both must be kept.
  add(before, 'a', text(`${key}:1`, 50, { text: 'from my new phone' }));
  add(before, 'a', text(`${key}:41`, 51, { text: 'next' }));
  const newest = ({ state }: typeof before) =>
    state.conversations.find(({ id }) => id === 'a')?.messages.slice(-2);
  await expect.poll(() => newest(before)?.every(({ id }) => id.includes('~'))).toBe(true);

  const after = start();
  await after.loadChatForDid(did);
  expect(newest(after)).toEqual(newest(before));
  await after.loadOlderMessages('a');
  expect(after.state.conversations.find(({ id }) => id === 'a')?.messages).toHaveLength(42);
});

test('a quick switch never mixes two identities', async () => {
  const [ann, ben] = [newDid(), newDid()];
  const before = start();
  await before.loadChatForDid(ann);
  add(before, 'of ann', text('1', 1));

  const { state, ports, loadChatForDid } = start();
  await Promise.all([ann, ben, ann, ben].map(loadChatForDid));
  expect(state).toMatchObject({ ownerDid: ben, conversations: [], loaded: true });
  expect(ports.resumeOutbox).toHaveBeenCalledOnce();
});

test.for<[string, (storage: ReturnType<typeof start>) => unknown]>([
  ['signs out', ({ state }) => state.clear()],
  ['switches the identity', ({ loadChatForDid }) => loadChatForDid(newDid())],
])('whoever %s in the middle of a burst finds all of it later', async ([, leave]) => {
  const did = newDid();
  const storage = start();
  const { state, ports, loadChatForDid, persistMsg } = storage;
  await loadChatForDid(did);
  state.conversations = [chat('a')];
  state.emit();
  for (const ts of [1, 2]) {
    const add = (entry: Conversation) => [...entry.messages, text(`${ts}`, ts)];
    state.receive('a', (entry) => ({ ...entry, lastReadTs: ts, messages: add(entry) }));
    void persistMsg('a', text(`${ts}`, ts), true);
    state.persistConversation('a');
  }
  await leave(storage);
  expect(ports.pushLog).not.toHaveBeenCalled();

  const after = start();
  await after.loadChatForDid(did);
  const messages = [{ id: '1' }, { id: '2' }];
  expect(after.state.conversations).toMatchObject([{ lastReadTs: 2, messages }]);
});

test('a conversation whose write failed is known as unwritten', async () => {
  const upsertConversation = vi.fn(dao.upsertConversation);
  const storage = start({ upsertConversation });
  await storage.loadChatForDid(newDid());
  upsertConversation.mockRejectedValueOnce(new Error('disk full'));
  storage.state.conversations = [chat('a')];
  storage.persistConv('a');
  const isWritten = () => storage.state.conversations.every(storage.hasConversationWrite);
  expect(isWritten()).toBe(true);
  await vi.waitFor(() => expect(isWritten()).toBe(false));
  expect(warn).toHaveBeenCalledExactlyOnceWith('[chat] 写库失败:', 'disk full');
});

test('older messages come a page at a time, each once', async () => {
  const did = newDid();
  const db = await openAccountDb(did);
  const messages = Array.from({ length: 40 }, (_, index) => text(`${index}`, index));
  await dao.upsertConversation(db, chat('a', { messages }), 1);
  for (const message of messages) await dao.upsertMessage(db, 'a', message);

  const { state, ports, loadChatForDid, loadOlderMessages } = start();
  await loadChatForDid(did);
  const loading = Promise.all([loadOlderMessages('a'), loadOlderMessages('a')]);
  state.replace('a', (entry) => ({ ...entry, messages: [text('9', 9), ...entry.messages] }));
  await loading;
  expect(state.conversations).toMatchObject([{ messages, hasMore: false }]);
  await loadOlderMessages('a');
  expect(ports.daoLoadOlder).toHaveBeenCalledOnce();
});
