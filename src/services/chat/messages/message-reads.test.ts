import { expect, test, vi } from 'vitest';
import { NOBODY } from '@/lib/received-values';
import { createSnapshot } from '@/lib/snapshot';
import { DEFAULT_PRIVACY_PREFS, type PrivacyPrefs } from '@/services/account/privacy-requests';
import type { Conversation } from '@/services/chat/chat-records';
import { didNamed } from '../../../../test/did-named';
import { chat, DEVICE, holding, message, PEER } from './chat-fixture';
import { privacyReadReference } from './message-ids';
import { createMessageReads } from './message-reads';

const KEY = 'ab'.repeat(32);

function setUp(conversation: Conversation, prefs: Partial<PrivacyPrefs> = {}) {
  const state = holding(conversation);
  const [sendRead, sendGroupRead] = [vi.fn(), vi.fn(async () => true)];
  const sendPrivateRead = vi.fn(async () => {});
  const isPrivacyKnown = createSnapshot(true);
  const ports = {
    accountDid: () => state.ownerDid ?? NOBODY,
    blockListReady: vi.fn(() => true),
    isBlocked: vi.fn(() => false),
    isContact: vi.fn(() => false),
    privacy: () => ({ ...DEFAULT_PRIVACY_PREFS, ...prefs }),
    privacyKnown: isPrivacyKnown.get,
    subscribePrivacy: isPrivacyKnown.subscribe,
    loadPrivacy: vi.fn(),
    readSender: vi.fn<() => typeof sendRead | null>(() => sendRead),
    groupReadSender: () => sendGroupRead,
    privacyReadSender: () => sendPrivateRead,
    pullConversation: vi.fn(),
    leaveNewest: vi.fn(),
    advanceReadWatermark: vi.fn(),
  };
  const current = () => state.conversations[0];
  const add = (...messages: Conversation['messages']) =>
    state.replace('c1', (entry) => ({ ...entry, messages: [...entry.messages, ...messages] }));
  const reads = createMessageReads(state, ports);
  return {
    ...{ state, ports, current, add, isPrivacyKnown },
    ...{ sendRead, sendGroupRead, sendPrivateRead, ...reads },
  };
}

const call = { result: 'missed', mediaType: 'audio', durationMs: 0 } as const;
const localOrder = (ts: number) => ({ l: ts, c: 0, dev: '~~', seq: ts });

test('opening a conversation reads it, and tells the peer what is new', () => {
  const missed = message('call', 9, { call, order: localOrder(9) });
  // This message was written while the phone's clock was ahead. Its time must not mark later
  // messages as read.
  const own = message('own', 99, { fromMe: true, order: localOrder(99) });
  const messages = [message('1', 1), message('2', 2), missed, own];
  const conversation = chat({ unread: 3, messages });
  const { state, ports, current, add, sendRead, ...reads } = setUp(conversation);

  // `readSender` returns null until the relay service has started.
  ports.readSender.mockReturnValueOnce(null);
  reads.setActiveConversation('c1');
  expect(current()).toMatchObject({ unread: 0, lastReadTs: 9 });
  expect(ports.advanceReadWatermark).toHaveBeenCalledExactlyOnceWith(expect.anything(), 9);
  expect(ports.pullConversation).toHaveBeenCalledOnce();
  expect(sendRead).not.toHaveBeenCalled();

  reads.onAppForeground();
  reads.onAppForeground();
  const other = 'd2'.repeat(16);
  add(message('3', 10, { order: { l: 10, c: 0, dev: other, seq: 1 } }));
  reads.markRead('c1', { sendReceipt: false });
  reads.markRead('c1');
  expect(sendRead.mock.calls).toEqual([
    [PEER, [{ deviceHex: DEVICE, seq: 2 }]],
    [PEER, [{ deviceHex: other, seq: 1 }]],
  ]);

  reads.setActiveConversation(null);
  reads.onAppForeground();
  expect(state.activeConversationId).toBeNull();
  expect(ports.pullConversation).toHaveBeenCalledOnce();
});

test('reading covers what came before more own messages than memory holds', () => {
  const messages = [message('own', 50, { fromMe: true })];
  const hidden = { unread: 1, unreadBefore: 1, hasMore: true, lastReadTs: 3 };
  const { current, markRead } = setUp(chat({ ...hidden, messages }));
  markRead('c1');
  expect(current()).toMatchObject({ unread: 0, lastReadTs: 50 });
});

test('the own devices learn what is read as it arrives, once for a burst', () => {
  vi.useFakeTimers();
  const conversation = chat({ lastReadTs: 2, messages: [message('1', 1), message('2', 2)] });
  const { ports, markRead, noteReadOnArrival } = setUp(conversation);
  for (const _ of [1, 2]) noteReadOnArrival(conversation);
  vi.runAllTimers();
  expect(ports.advanceReadWatermark).toHaveBeenCalledExactlyOnceWith(expect.anything(), 2);
  // Opening the chat tells the user's other devices again that it is read, because the app may have
  // ended before it told them.
  markRead('c1');
  expect(ports.advanceReadWatermark).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});

test.each(['direct', 'group'] as const)(
  'a burst in an open %s conversation takes two receipts, a talk one for each message',
  (kind) => {
    vi.useFakeTimers();
    const group = kind === 'group' && { kind, groupId: 'g', did: NOBODY };
    const setting = setUp(chat({ ...group }));
    const { add, current, sendRead, sendGroupRead, noteReadOnArrival } = setting;
    const arrive = (seq: number) => add(message(`${seq}`, seq, { senderDid: PEER }));
    const read = (seq: number) => {
      arrive(seq);
      const conversation = current();
      if (conversation) noteReadOnArrival(conversation);
    };
    for (const seq of [1, 2, 3]) read(seq);
    // This message arrives after the user has closed the chat, so it isn't read.
    arrive(4);
    vi.runAllTimers();
    const [send, to] = group ? [sendGroupRead, 'g'] : [sendRead, PEER];
    const receipts = [1, 3].map((seq) => [to, [{ deviceHex: DEVICE, seq }]]);
    expect(send.mock.calls).toEqual(receipts);
    for (const seq of [5, 6]) {
      read(seq);
      expect(send).toHaveBeenCalledTimes(seq - 2);
      vi.runAllTimers();
    }
    expect(send).toHaveBeenCalledTimes(4);
    vi.useRealTimers();
  },
);

test('a conversation can be marked unread', () => {
  const own = message('own', 3, { fromMe: true });
  const { current, markUnread, ports } = setUp(
    chat({ lastReadTs: 3, messages: [message('1', 1), message('2', 2), own] }),
  );
  expect(markUnread('c1')).toBe(true);
  expect(current()).toMatchObject({ unread: 1, lastReadTs: 1 });
  expect(ports.advanceReadWatermark).not.toHaveBeenCalled();
  expect(markUnread('unknown')).toBe(false);
  expect(setUp(chat({ messages: [own] })).markUnread('c1')).toBe(false);
});

const allowlist = { whoCanMsg: 'allowlist' } as const;
type Ports = ReturnType<typeof setUp>['ports'];
const policies: [string, boolean, Partial<PrivacyPrefs>, ((ports: Ports) => unknown)?][] = [
  ['anyone', true, {}],
  ['a blocked peer', false, {}, (ports) => ports.isBlocked.mockReturnValue(true)],
  ['anyone before the blocks are known', false, {}, (p) => p.blockListReady.mockReturnValue(false)],
  ['a stranger, with contacts allowed', false, { whoCanMsg: 'contacts' }],
  ['a contact', true, { whoCanMsg: 'contacts' }, (ports) => ports.isContact.mockReturnValue(true)],
  ['somebody on the list', true, { ...allowlist, msgAllowlist: [PEER] }],
  ['somebody else', false, { ...allowlist, msgAllowlist: [didNamed('ff')] }],
];

test.each(policies)('%s: may write and gets receipts: %s', (_name, allowed, prefs, prepare) => {
  const { ports, allowsIncomingMsg, markRead, sendRead } = setUp(
    chat({ messages: [message('1', 1)] }),
    prefs,
  );
  prepare?.(ports);
  expect(allowsIncomingMsg(PEER)).toBe(allowed);
  markRead('c1');
  expect(sendRead).toHaveBeenCalledTimes(allowed ? 1 : 0);
});

test('without read receipts, only the own devices learn what was read', () => {
  const conversation = chat({ messages: [message('1', 1)] });
  const { current, markRead, allowsReceipt, ports, sendRead } = setUp(conversation, {
    hideReadReceipt: true,
  });
  expect(allowsReceipt(PEER, 'read')).toBe(false);
  expect(allowsReceipt(PEER, 'delivered')).toBe(true);
  markRead('c1');
  expect(current()?.lastReadTs).toBe(1);
  expect(ports.advanceReadWatermark).toHaveBeenCalledOnce();
  expect(sendRead).not.toHaveBeenCalled();
});

test.each([true, false])(
  'who reads before it is known whether receipts are hidden (%s) tells nobody too soon',
  (hideReadReceipt) => {
    const conversation = chat({ messages: [message('1', 1)] });
    const { add, markRead, sendRead, isPrivacyKnown } = setUp(conversation, { hideReadReceipt });
    isPrivacyKnown.set(false);
    markRead('c1');
    add(message('2', 2));
    markRead('c1');
    add(message('unread', 3));
    expect(sendRead).not.toHaveBeenCalled();
    isPrivacyKnown.set(true);
    const read = [PEER, [{ deviceHex: DEVICE, seq: 2 }]];
    expect(sendRead.mock.calls).toEqual(hideReadReceipt ? [] : [read]);
  },
);

test('a group learns how far each device was read, until a receipt got through', async () => {
  const senderDid = PEER;
  const { add, markRead, sendGroupRead } = setUp(
    chat({ kind: 'group', groupId: 'g', did: NOBODY, messages: [message('1', 1, { senderDid })] }),
  );
  sendGroupRead.mockResolvedValueOnce(false);
  markRead('c1');
  await vi.waitFor(() => {
    markRead('c1');
    expect(sendGroupRead).toHaveBeenCalledTimes(2);
  });
  add(message('2', 2, { senderDid, system: true }));
  add({ ...message('3', 3, { senderDid }), order: localOrder(3) });
  markRead('c1');
  const receipt = ['g', [{ deviceHex: DEVICE, seq: 1 }]];
  expect(sendGroupRead.mock.calls).toEqual([receipt, receipt]);
});

test('a private group learns which texts were read, until a receipt got through', async () => {
  const by = (senderSignPub: string, seq: number) =>
    message(`${senderSignPub}:${seq}`, seq, { senderSignPub });
  const other = 'cd'.repeat(32);
  const messages = [by(KEY, 1), by(other, 2)];
  const { add, markRead, sendPrivateRead } = setUp(
    chat({ kind: 'privacy', groupId: 'g', did: NOBODY, messages }),
  );
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  sendPrivateRead.mockRejectedValueOnce(new Error('offline'));
  markRead('c1');
  await vi.waitFor(() => expect(warn).toHaveBeenCalledOnce());
  markRead('c1');
  markRead('c1');
  const third = by(KEY, 3);
  add(third);
  markRead('c1');

  const marks = (seq: number) => [
    { signPubHex: KEY, seq },
    { signPubHex: other, seq: 2 },
  ];
  const all = messages.map(privacyReadReference);
  expect(sendPrivateRead.mock.calls).toEqual([
    ['g', marks(1), all],
    ['g', marks(1), all],
    ['g', marks(3), [privacyReadReference(third)]],
  ]);
});
