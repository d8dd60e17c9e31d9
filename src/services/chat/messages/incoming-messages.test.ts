import { expect, test, vi } from 'vitest';
import { canonicalDid, type Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { chat, DEVICE, holding, message, OWN_DEVICE, OWNER, PEER, rowId } from './chat-fixture';
import { createIncomingGroupMessages } from './incoming-group-messages';
import { createIncomingMessages } from './incoming-messages';
import { createReceivedChanges } from './received-changes';

const KEY = 'ab'.repeat(32);
const OTHER_KEY = 'cd'.repeat(32);

/** Conversations that aren't given are created when their first message arrives. */
function setUp(...conversations: Conversation[]) {
  const state = holding(...conversations);
  const ensure = (id: string, rest: Partial<Conversation>) => {
    if (!state.conversations.some((entry) => entry.id === id)) {
      state.conversations = [chat({ id, ...rest }), ...state.conversations];
    }
    return id;
  };
  const ports = {
    writeMessage: vi.fn(),
    allowsIncoming: vi.fn((_peer: string, _sentAt?: number) => true),
    ensureConversation: (did: Did) => ensure('c1', { did }),
    reviveConversation: vi.fn(),
    isForeground: vi.fn(() => true),
    noteRead: vi.fn(),
    notifyIncoming: vi.fn(),
    notifyIncomingGroup: vi.fn(),
  };
  const changes = createReceivedChanges(state, {
    ...{ ...ports, accountDid: () => OWNER, isUnsent: () => false },
  });
  const direct = createIncomingMessages(state, { ...ports, ...changes });
  const group = createIncomingGroupMessages(state, {
    ...{ ...changes, ...direct },
    ...{ confirmReturned: () => false, wasDeleted: () => false },
    addGroupConversation: (groupId, name, kind) =>
      ensure(groupId, { did: NOBODY, groupId, name, kind }),
    reviveConv: ports.reviveConversation,
    persistMsg: ports.writeMessage,
    isForeground: ports.isForeground,
    noteRead: ports.noteRead,
    notifyIncomingGroup: ports.notifyIncomingGroup,
  });
  const at = (id = 'c1') => state.conversations.find((entry) => entry.id === id);
  const texts = (id?: string) => at(id)?.messages.map(({ text }) => text);
  return { state, ports, at, texts, ...changes, ...direct, ...group };
}

const incoming = (seq: number, rest: { text?: string; ref?: string } = {}) => {
  const order = { l: seq, c: 0, dev: DEVICE, seq };
  return { id: rowId(`${DEVICE}:${seq}`), text: `text ${seq}`, ts: seq, order, ...rest };
};
const reaction = (t: string, e: string) => `\0\0react:${JSON.stringify({ t, e })}`;

test('messages are there once and in order, however they arrive', () => {
  const { state, ports, at, texts, appendIncomingMessage } = setUp();
  for (const seq of [3, 1, 2, 3, 1]) {
    expect(appendIncomingMessage(PEER, incoming(seq, { ref: 'ref' }))).toBe('accepted');
  }
  expect(texts()).toEqual(['text 1', 'text 2', 'text 3']);
  expect(at()?.unread).toBe(3);
  expect(ports.writeMessage).toHaveBeenCalledTimes(3);
  expect(ports.notifyIncoming).toHaveBeenCalledTimes(3);
  expect(ports.noteRead).not.toHaveBeenCalled();

  state.activeConversationId = 'c1';
  appendIncomingMessage(PEER, incoming(4));
  expect(at()).toMatchObject({ unread: 0, lastReadTs: 4 });
  expect(ports.noteRead).toHaveBeenCalledExactlyOnceWith(at());
  ports.isForeground.mockReturnValue(false);
  appendIncomingMessage(PEER, incoming(5));
  expect(at()?.unread).toBe(1);
  expect(ports.noteRead).toHaveBeenCalledOnce();
});

test('a slow clock costs nobody the first texts after a block', () => {
  const { ports, texts, appendIncomingMessage } = setUp();
  const endOfBlock = 100;
  ports.allowsIncoming.mockImplementation((_peer, sentAt = endOfBlock) => sentAt >= endOfBlock);
  appendIncomingMessage(PEER, { ...incoming(1), storedAt: endOfBlock - 1 });
  appendIncomingMessage(PEER, { ...incoming(2), storedAt: endOfBlock });
  appendIncomingMessage(PEER, incoming(3));
  expect(texts()).toEqual(['text 2', 'text 3']);
});

test('a clock beyond all time makes no message the last for ever', () => {
  const { texts, appendIncomingMessage } = setUp();
  for (const [seq, l] of [2 ** 47, 2 ** 48, 2 ** 52].entries()) {
    const { order, ...rest } = incoming(seq + 1, { text: 'spam' });
    appendIncomingMessage(PEER, { ...rest, order: { ...order, l } });
  }
  appendIncomingMessage(PEER, incoming(20));
  expect(texts()).toEqual(['spam', 'spam', 'spam', 'text 20']);
});

test('what may not come in leaves no trace, and a failing notifier is no obstacle', () => {
  const { state, ports, texts, appendIncomingMessage } = setUp();
  ports.allowsIncoming.mockReturnValueOnce(false);
  expect(appendIncomingMessage(PEER, incoming(1))).toBe('rejected');
  expect(state.conversations).toEqual([]);

  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  ports.notifyIncoming.mockImplementation(() => {
    throw new Error('no screen');
  });
  appendIncomingMessage(PEER, incoming(1, { ref: 'ref' }));
  expect(texts()).toEqual(['text 1']);
  expect(warn).toHaveBeenCalledOnce();
});

test('a message takes the place of its placeholder', () => {
  const { at, texts, appendIncomingMessage, appendUndecryptable, appendSyncedSent } = setUp();
  const { id, ts, order } = incoming(1);
  appendUndecryptable(PEER, { id, ts, order });
  appendIncomingMessage(PEER, incoming(2));
  expect(at()).toMatchObject({ unread: 2, messages: [{ id, undecryptable: true }, {}] });
  appendIncomingMessage(PEER, incoming(1));
  appendUndecryptable(PEER, { id, ts, order });
  expect(texts()).toEqual(['text 1', 'text 2']);
  expect(at()?.messages[0]).not.toHaveProperty('undecryptable');
  expect(at()?.unread).toBe(2);

  const own = { ...incoming(3), order: { l: 3, c: 0, dev: OWN_DEVICE, seq: 3 }, seq: 3 };
  appendSyncedSent(PEER, own);
  appendSyncedSent(PEER, own);
  expect(at()?.messages.slice(2)).toMatchObject([
    { fromMe: true, status: 'sent', sentSeq: 3, sentDev: OWN_DEVICE },
  ]);
  expect(at()).toMatchObject({ unread: 2 });
});

test('messages stand in order, however late they come or open', () => {
  const { texts, appendIncomingMessage, appendUndecryptable } = setUp();
  appendUndecryptable(PEER, { id: incoming(2).id, ts: 9 });
  for (const seq of [3, 1, 2, 4]) appendIncomingMessage(PEER, incoming(seq));
  expect(texts()).toEqual(['text 1', 'text 2', 'text 3', 'text 4']);
});

test('a message from before the loaded ones waits in the database', () => {
  const loaded = chat({ hasMore: true, messages: [message('oldest here', 10)] });
  const { ports, texts, appendIncomingMessage } = setUp(loaded);
  appendIncomingMessage(PEER, incoming(5));
  expect(texts()).toEqual(['oldest here']);
  // The `true` below makes `writeMessage` keep the edits and reactions of a message that the
  // database already has.
  const written = expect.objectContaining({ text: 'text 5' });
  expect(ports.writeMessage).toHaveBeenCalledExactlyOnceWith('c1', written, true);
});

test('reactions change the message that they are about', () => {
  const { at, ports, appendIncomingMessage, appendSyncedSent, applyReactionLocal } = setUp();
  appendIncomingMessage(PEER, incoming(1));
  const { id } = incoming(1);
  const reactions = () => at()?.messages.map((entry) => entry.reactions);

  appendIncomingMessage(PEER, incoming(2, { text: reaction(id, '👍') }));
  appendIncomingMessage(PEER, incoming(3, { text: reaction(id, '👍') }));
  appendIncomingMessage(PEER, incoming(4, { text: reaction('unknown', '👍') }));
  appendSyncedSent(PEER, { ...incoming(5), text: reaction(id, '🎉'), seq: 5 });
  applyReactionLocal('c1', rowId(id), 'me', '👍', 'add');
  expect(reactions()).toEqual([{ [PEER]: ['👍'], me: ['🎉', '👍'] }]);

  applyReactionLocal('c1', rowId(id), PEER, '👍', 'remove');
  applyReactionLocal('c1', rowId(id), 'me', '👍', 'remove');
  applyReactionLocal('c1', rowId(id), 'me', '🎉', 'remove');
  expect(reactions()).toEqual([undefined]);
  expect(ports.writeMessage).toHaveBeenLastCalledWith('c1', at()?.messages[0]);

  appendIncomingMessage(PEER, incoming(6, { text: '\0\0react:[]' }));
  expect(at()?.messages).toHaveLength(2);
});

test('groups hear everybody, the identity itself too', () => {
  const { state, ports, at, appendIncomingGroupMessage } = setUp();
  const meeting = { kind: 'started', hostDid: PEER, durationSec: 0, participants: 0 } as const;
  appendIncomingGroupMessage('g', { ...incoming(1), senderDid: PEER }, 'Team');
  appendIncomingGroupMessage('g', { ...incoming(2), fromMe: true, senderDid: OWNER });
  appendIncomingGroupMessage('g', { ...incoming(3), system: true });
  expect(ports.reviveConversation).toHaveBeenCalledTimes(2);
  appendIncomingGroupMessage('g', { ...incoming(4), meeting });
  appendIncomingGroupMessage('g', { ...incoming(5), meeting, fromMe: true });
  appendIncomingGroupMessage('g', { ...incoming(1), senderDid: PEER });
  // `reviveConversation` isn't called again: neither the record of a meeting nor a message that
  // arrives again brings a hidden group back.
  expect(ports.reviveConversation).toHaveBeenCalledTimes(2);
  const rows: Partial<ChatMessage>[] = [
    { fromMe: false, senderDid: PEER },
    { fromMe: true, status: 'sent', sentSeq: 2, sentDev: DEVICE },
    { system: true },
    { fromMe: false, meeting },
    { fromMe: true, meeting },
  ];
  expect(at('g')).toMatchObject({ name: 'Team', kind: 'group', unread: 2, messages: rows });
  expect(ports.notifyIncomingGroup).toHaveBeenCalledExactlyOnceWith('g');
  expect(at('g')?.messages[1]).not.toHaveProperty('senderDid');

  state.activeConversationId = 'g';
  appendIncomingGroupMessage('g', { ...incoming(6), system: true });
  appendIncomingGroupMessage('g', { ...incoming(7), fromMe: true });
  expect(ports.noteRead).not.toHaveBeenCalled();
  appendIncomingGroupMessage('g', { ...incoming(8), senderDid: PEER });
  expect(ports.noteRead).toHaveBeenCalledExactlyOnceWith(at('g'));
});

test('a group message from before the loaded ones may have been read, so it is no news', () => {
  const loaded = chat({ id: 'g', hasMore: true, messages: [message('oldest here', 10)] });
  const { ports, appendIncomingGroupMessage } = setUp(loaded);
  appendIncomingGroupMessage('g', { ...incoming(5), senderDid: PEER });
  expect(ports.writeMessage).toHaveBeenCalledOnce();
  expect(ports.reviveConversation).not.toHaveBeenCalled();
  expect(ports.notifyIncomingGroup).not.toHaveBeenCalled();
});

test('a text that a group had refused moves to where it is sent again, and never back', () => {
  const { ports, texts, appendIncomingGroupMessage } = setUp();
  const refused = { ...incoming(1), senderDid: PEER };
  const again = { ...refused, ts: 3, order: { ...refused.order, l: 3 } };
  for (const item of [refused, { ...incoming(2), senderDid: PEER }, again, refused]) {
    appendIncomingGroupMessage('g', item);
  }
  expect(texts('g')).toEqual(['text 2', 'text 1']);
  expect(ports.notifyIncomingGroup).toHaveBeenCalledTimes(2);
});

test('nobody keeps out what somebody else writes by using their next number', () => {
  const { at, texts, appendIncomingGroupMessage } = setUp();
  const early = { ...incoming(5, { text: 'mine' }), senderDid: canonicalDid('e'.repeat(32)) };
  for (const item of [early, { ...incoming(5), senderDid: PEER }]) {
    appendIncomingGroupMessage('g', item);
    appendIncomingGroupMessage('g', item);
  }
  expect(texts('g')).toEqual(['mine', 'text 5']);
  expect(at('g')?.messages.map(({ senderDid }) => senderDid)).toEqual([early.senderDid, PEER]);
});

test('in a private group, two texts under one id are both kept', () => {
  const { at, texts, appendIncomingGroupMessage } = setUp();
  const from = (senderSignPub: string, seq: number, text: string) =>
    ({ ...incoming(seq), id: rowId(`${senderSignPub}:${seq}`), senderSignPub, text }) as const;
  for (const text of ['one', 'two', 'one', 'two']) {
    appendIncomingGroupMessage('p', { ...from(KEY, 1, text), pseudonym: 'gblpk' });
  }
  appendIncomingGroupMessage('p', from(KEY, 2, 'three'));
  expect(at('p')?.kind).toBe('privacy');
  expect(texts('p')).toEqual(['one', 'two', 'three']);
  expect(at('p')?.messages[1]?.id).toMatch(/^(ab){32}:1~[0-9a-f]{64}$/);

  appendIncomingGroupMessage('p', from(OTHER_KEY, 3, reaction(`${KEY}:1`, '👍')));
  appendIncomingGroupMessage('p', from(OTHER_KEY, 4, reaction(`${KEY}:2`, '👍')));
  const reactions = at('p')?.messages.map((entry) => entry.reactions);
  expect(reactions).toEqual([undefined, undefined, { [OTHER_KEY]: ['👍'] }]);
});
