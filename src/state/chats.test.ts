import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { upsertConversation, upsertMessage } from '@/services/chat/chat-dao';
import type { ChatMessage } from '@/services/chat/chat-records';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { enqueueOutbox, outboxIds } from '@/services/chat/outbox-dao';
import * as chats from './chats';
import { setHidden, setMuted } from './conv-prefs';
import { openAccountDb } from './db/account-db';
import { hydratePrivacyPrefs } from './privacy-prefs';

/** The store's answer for an identity that has never changed its privacy settings. */
vi.mock('@/services/account/privacy-requests', async (load) => {
  const requests = await load<typeof import('@/services/account/privacy-requests')>();
  const answer = { prefs: requests.DEFAULT_PRIVACY_PREFS, found: true };
  return { ...requests, getPrivacyPrefs: async () => answer };
});

beforeEach(() => {
  for (const method of ['log', 'info', 'warn'] as const)
    vi.spyOn(console, method).mockReturnValue();
});

const BEN = canonicalDid('0123456789abcdef0123456789abcdef');
let identities = 0;
const newDid = () => canonicalDid(String(++identities).padStart(32, '0'));

async function signIn(did = newDid()) {
  chats.login('google', did);
  await vi.waitFor(async () => expect(await chats.waitForLocalAccountData(did)).toBe(true));
  return did;
}

const find = (id: string) => chats.getConversations().find((entry) => entry.id === id);

test('an unsent text goes out after a restart, however much was written since', async () => {
  const did = newDid();
  const db = await openAccountDb(did);
  const messages = Array.from({ length: 100 }, (_, index): ChatMessage => {
    const order = { l: index, c: 0, dev: '~~', seq: index };
    const message = {
      id: rowId(`m${index}`),
      text: `text ${index}`,
      ts: index,
      order,
      fromMe: true,
    };
    return { ...message, status: index < 2 ? 'sending' : 'sent' };
  });
  const conversation = { id: 'c', did: BEN, unread: 0, muted: false, messages, hasMore: false };
  await upsertConversation(db, conversation, 1);
  for (const message of messages) await upsertMessage(db, 'c', message);
  for (const id of ['m0', 'm1', 'deleted'].map(rowId)) {
    const payload = JSON.stringify({ msgId: id, text: '' });
    await enqueueOutbox(db, { id, convId: 'c', payload, nextAt: 0 });
  }

  const send = vi.fn(async (_peer: string, text: string) => ({
    seq: Number(text.at(-1)) + 1,
    deviceHex: 'd1',
  }));
  chats.setMessageSender(send);
  await signIn(did);
  await vi.waitFor(async () => expect([...(await outboxIds(db))]).toEqual([]));
  expect(send.mock.calls.map(([, text]) => text).sort()).toEqual(['text 0', 'text 1']);
  const [first, second] = find('c')?.messages ?? [];
  expect([first, second]).toMatchObject([
    { id: 'd1:1', status: 'sent' },
    { id: 'd1:2', status: 'sent' },
  ]);
});

test('a text waits for the relay service, and an answer reaches its conversation', async () => {
  chats.setMessageSender(null);
  const did = await signIn();
  const id = chats.addConversation(BEN);
  chats.sendMessage(id, 'hello');
  expect(find(id)?.messages).toMatchObject([{ text: 'hello', status: 'sending' }]);
  chats.setMessageSender(async () => ({ seq: 1, deviceHex: 'd1' }));
  chats.resend(id, rowId(find(id)?.messages[0]?.id ?? ''));
  await vi.waitFor(() =>
    expect(find(id)?.messages).toMatchObject([{ id: 'd1:1', status: 'sent' }]),
  );

  const receipts = vi.fn();
  chats.setReadReceiptSender(receipts);
  await hydratePrivacyPrefs(did);
  chats.setActiveConversation(id);
  const ts = Date.now();
  const answer = { id: rowId('e1:1'), text: 'hi', ts, order: { l: ts, c: 0, dev: 'e1', seq: 1 } };
  chats.appendIncomingMessage(BEN, answer);
  expect(receipts).not.toHaveBeenCalled();
  chats.setForegroundChecker(() => true);
  chats.appendIncomingMessage(BEN, {
    ...answer,
    id: rowId('e1:2'),
    order: { ...answer.order, seq: 2 },
  });
  expect(receipts.mock.calls).toEqual([[BEN, [{ deviceHex: 'e1', seq: 2 }]]]);

  await signIn();
  expect(chats.getConversations()).toEqual([]);
  await signIn(did);
  expect(find(id)?.messages.map(({ id }) => id)).toEqual(['d1:1', 'e1:1', 'e1:2']);

  chats.logout();
  expect(chats.getConversations()).toEqual([]);
  expect(chats.isPersistReady()).toBe(false);
});

test('the badge counts what can be seen, muted or not', async () => {
  await signIn();
  chats.setActiveConversation(null);
  const ids = ['b', 'c', 'd'].map((digit) => {
    const peer = canonicalDid(digit.repeat(32));
    const id = chats.addConversation(peer);
    const order = { l: 9, c: 0, dev: digit, seq: 1 };
    chats.appendIncomingMessage(peer, { id: rowId(`${digit}:1`), text: '', ts: 9, order });
    return id;
  });
  expect(chats.totalUnread()).toBe(3);
  const [muted = '', hidden = ''] = ids.map((id) => chats.conversationSessionId(id) ?? '');
  setMuted(muted, true);
  setHidden(hidden, true);
  expect(chats.totalUnread()).toBe(2);
});

test('groups hear of what happens in them, or at least this phone does', async () => {
  await signIn();
  const meeting = { kind: 'ended', hostDid: BEN, durationSec: 1, participants: 2 } as const;
  chats.broadcastGroupMeetingRecord('0a', meeting);
  expect(chats.getConversations()).toEqual([]);
  const id = chats.addGroupConversation('0a', '');
  chats.broadcastGroupMeetingRecord('0a', meeting);
  chats.broadcastGroupSystemMessage('0a', 'joined');
  expect(find(id)?.messages).toMatchObject([{ meeting }, { text: 'joined', system: true }]);

  const broadcast = vi.fn();
  chats.setGroupSystemBroadcaster(broadcast);
  chats.setGroupMeetingRecordBroadcaster(broadcast);
  chats.broadcastGroupSystemMessage('0a', 'left');
  chats.broadcastGroupMeetingRecord('0a', meeting);
  expect(broadcast.mock.calls).toEqual([
    ['0a', 'left'],
    ['0a', meeting],
  ]);
  expect(find(id)?.messages).toHaveLength(2);

  chats.setMeetingEndedNotifier(() => {
    throw new Error('no screen');
  });
  chats.notifyMeetingEnded('0a');
  expect(console.warn).toHaveBeenLastCalledWith('[chat] 会议结束通知失败(忽略):', 'no screen');
});

test('every conversation has a title', () => {
  const chat = { id: '1', unread: 0, muted: false, messages: [], hasMore: false };
  expect(chats.displayName({ ...chat, did: BEN })).toBe('012…def');
  expect(chats.displayName({ ...chat, did: NOBODY, kind: 'privacy' })).toBe('群聊');
  expect(chats.displayName({ ...chat, did: BEN, name: 'Ben' })).toBe('Ben');
  expect(chats.lastMessage({ ...chat, did: BEN })).toBeUndefined();
});
