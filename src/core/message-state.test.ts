import { expect, test, vi } from 'vitest';
import { NOBODY } from '@/lib/received-values';
import type { Conversation } from '@/services/chat/chat-records';
import { didNamed } from '../../test/did-named';
import { createMessageApi } from './message-api';
import { MessageState } from './message-state';

const IMAGE = { ck: '', nonce: '', sha256: 'ab', size: 1 };

function conversation(id: string, did = NOBODY): Conversation {
  return { id, did, unread: 0, muted: false, messages: [], hasMore: false };
}

function setUp() {
  const state = new MessageState();
  const messages = createMessageApi(state);
  const persist = vi.fn();
  const changed = vi.fn();
  const synced = vi.fn();
  state.bindPersistence(persist);
  messages.subscribe(changed);
  messages.subscribeSync(synced);
  return { state, messages, persist, changed, synced };
}

test('numbers local ids over all prefixes', () => {
  const { state } = setUp();
  const [, time] = /^m([0-9a-z]+)-1$/.exec(state.nextLocalId('m')) ?? [];
  expect(time).toBeDefined();
  expect(state.nextLocalId('c')).toBe(`c${time}-2`);
});

test('commands may be bound after the facade exists', async () => {
  const { state, messages } = setUp();
  expect(() => messages.invalidateImage(IMAGE)).toThrow(
    '[ERR_CORE_PORT_MISSING] message command invalidateImage has not been assembled',
  );
  const resolveImageUri = vi.fn(async () => 'file:///new');
  const invalidateImage = async () => {};
  state.bindCommands({ invalidateImage, resolveImageUri: async () => 'file:///old' });
  state.bindCommands({ invalidateImage, resolveImageUri });
  expect(await messages.resolveImageUri(IMAGE)).toBe('file:///new');
  expect(resolveImageUri).toHaveBeenCalledWith(IMAGE);
});

test('a batch writes each conversation once, then tells once', () => {
  const { state, messages, persist, changed } = setUp();
  changed.mockImplementation(() => expect(persist).toHaveBeenCalledTimes(2));
  messages.beginMergeBatch();
  messages.beginMergeBatch();
  for (const id of ['b', 'a', 'b']) {
    state.emit();
    state.persistConversation(id);
  }
  messages.endMergeBatch();
  expect(persist).not.toHaveBeenCalled();
  messages.endMergeBatch();
  expect(persist.mock.calls).toEqual([['b'], ['a']]);
  expect(changed).toHaveBeenCalledOnce();

  messages.endMergeBatch();
  state.persistConversation('c');
  expect(persist).toHaveBeenLastCalledWith('c');
  expect(changed).toHaveBeenCalledOnce();
});

test('while a merge waits for a server, what people do shows all the same', () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const { messages, state, persist, changed } = setUp();
  messages.beginMergeBatch();
  state.emit();
  state.persistConversation('a');
  expect(changed).not.toHaveBeenCalled();
  vi.runAllTimers();
  expect(changed).toHaveBeenCalledOnce();
  expect(persist).not.toHaveBeenCalled();
  vi.useRealTimers();
});

test('of a burst that others write, the first shows at once and the rest together', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  const { messages, state, changed } = setUp();
  state.conversations = [conversation('1')];
  const shown = () => messages.shown().map(({ unread }) => unread);
  const arrive = () => state.receive('1', (old) => ({ ...old, unread: old.unread + 1 }));
  for (const _ of [1, 2, 3]) arrive();
  expect([changed.mock.calls.length, shown()]).toEqual([1, [1]]);
  expect(messages.getConversation('1')?.unread).toBe(3);
  vi.runAllTimers();
  expect([changed.mock.calls.length, shown()]).toEqual([2, [3]]);

  // When two messages arrive in a row, the screens show the second one a moment later. A change by
  // the user makes them show it at once.
  for (const _ of [4, 5]) arrive();
  expect(shown()).toEqual([4]);
  state.replace('1', (old) => ({ ...old, muted: true }));
  expect([changed.mock.calls.length, shown()]).toEqual([4, [5]]);
  // This change isn't on the screens yet. It must not appear there after the identity has changed.
  arrive();
  state.clear();
  expect(shown()).toEqual([]);
  vi.runAllTimers();
  expect(changed).toHaveBeenCalledTimes(5);
  vi.useRealTimers();
});

test('what is held back of a burst is written together, at the latest before its cursor moves', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  const { messages, state } = setUp();
  const written: string[] = [];
  const collected: string[] = [];
  state.bindPersistence(
    (id) => written.push(id),
    () => written.push(...collected.splice(0)),
  );
  state.conversations = [conversation('group')];
  const arrive = (text: string) => {
    state.receive('group', (old) => ({ ...old }));
    if (state.isCollecting) collected.push(text);
    else written.push(text);
    state.persistConversation('group');
  };
  for (const text of ['a', 'b', 'c']) arrive(text);
  expect(written.splice(0)).toEqual(['a', 'group']);
  vi.runAllTimers();
  expect(written.splice(0)).toEqual(['b', 'c', 'group']);

  for (const text of ['d', 'e']) arrive(text);
  messages.flushMergeBatch([]);
  expect(written.splice(0)).toEqual(['d', 'group', 'e', 'group']);
  arrive('f');
  state.replace('group', (old) => ({ ...old, muted: true }));
  expect(written).toEqual(['f', 'group']);
  vi.useRealTimers();
});

test('a change gives a new list, in which the others stay the same', () => {
  const { state, messages, changed } = setUp();
  const [first, second] = [conversation('1', didNamed('a')), conversation('2', didNamed('a'))];
  state.conversations = [first, second];
  state.replace('2', (old) => ({ ...old, unread: 3 }));
  expect(messages.snapshot()).toEqual([first, { ...second, unread: 3 }]);
  expect(messages.snapshot()[0]).toBe(first);
  expect(messages.getConversation('2')?.unread).toBe(3);
  expect(messages.conversationDids()).toEqual([didNamed('a'), didNamed('a')]);

  const before = messages.snapshot();
  state.replace('unknown', (old) => old);
  expect(messages.snapshot()).not.toBe(before);
  expect(messages.snapshot()).toEqual(before);
  expect(changed).toHaveBeenCalledTimes(2);
});

test('tells of the sync only when it changes, and keeps it when cleared', () => {
  const { state, messages, synced } = setUp();
  messages.resetSyncStatus();
  messages.setSyncing(true);
  messages.setSyncing(true);
  messages.markSyncedOnce();
  expect(synced).toHaveBeenCalledTimes(2);

  state.conversations = [conversation('1')];
  state.ownerDid = didNamed('1');
  messages.clearTimeline();
  expect(messages.snapshot()).toEqual([]);
  expect([messages.ownerDid(), messages.hasSynced()]).toEqual([null, true]);
  messages.resetSyncStatus();
  expect([messages.isSyncing(), messages.hasSynced()]).toEqual([false, false]);
  expect(synced).toHaveBeenCalledTimes(3);
});
