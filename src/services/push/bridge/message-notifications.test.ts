import { beforeEach, expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import { canonicalDid } from '@/lib/did';
import type { CallRecord, ChatMessage, Conversation } from '@/services/chat/chat-records';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { createNotifLedger } from '@/services/push/notif-ledger';
import { DEFAULT_NOTIFY_PREFS, type NotifyPrefs } from '@/services/push/notify-rules';
import type { NotificationLabel } from '@/services/push/push-labels';
import type { PushSender } from '@/services/push/receive/push-envelope';
import { messageRefHex } from '@/services/wire/message-ref';
import { createChatSessions } from './chat-sessions';
import { createMessageNotifications, type MessageNotificationPorts } from './message-notifications';
import { createNotifyChoices } from './notify-choices';

const [ANN, BEN] = [canonicalDid('a'.repeat(32)), canonicalDid('b'.repeat(32))] as const;

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

/** Ann's app is in the background and has a chat with Ben. */
function setUp({
  prefs = {},
  muted = false,
  hasPushService = true,
  readElsewhere = 0,
  lookUpIdentity = async (did) => ({ did, nickname: 'Ben' }),
}: {
  prefs?: Partial<NotifyPrefs>;
  muted?: boolean;
  hasPushService?: boolean;
  /** The time up to which another device has read the chat, as the store reports it. */
  readElsewhere?: number;
  lookUpIdentity?: MessageNotificationPorts['callers']['lookUpIdentity'];
}) {
  const stored = new Map<string, unknown>();
  const shown = new Map<string, NotificationLabel>();
  const phone = { current: 'background' as 'active' | 'background', badge: 0 };
  const chat: Conversation = {
    ...{ id: 'chat', did: BEN, unread: 3, muted: false, messages: [], hasMore: false },
    lastReadTs: 10,
  };
  const presenter = {
    present: async (ref: string, label: NotificationLabel) => void shown.set(ref, label),
    dismiss: async (ref: string) => void shown.delete(ref),
    async setBadge(count: number) {
      phone.badge = count;
    },
  };
  const ledger = createNotifLedger({
    kvGet: async (key) => stored.get(key),
    kvSet: async (key, value) => void stored.set(key, value),
    now: () => 40,
    presenter,
  });
  const notifications = createMessageNotifications({
    ...{ ledger, presenter, hasPushService },
    attention: { isHere: () => phone.current === 'active' },
    chats: {
      async refreshAccountConvPrefs() {
        chat.lastReadTs = Math.max(readElsewhere, chat.lastReadTs ?? 0);
      },
    },
    sessions: createChatSessions({
      getConversations: () => [chat],
      conversationSessionId: () => 'session',
      totalUnread: () => chat.unread,
    }),
    convPrefs: { isConvMuted: () => muted },
    callers: { lookUpIdentity },
    choices: createNotifyChoices({
      identityContext: { currentIdentity: () => ANN },
      prefs: { loadCachedNotifyPrefs: async () => ({ ...DEFAULT_NOTIFY_PREFS, ...prefs }) },
      contacts: { findContactByDid: async () => null },
    }),
  });
  return { ...notifications, chat, ledger, phone, presenter, labels: () => [...shown.values()] };
}

/** Adds a message from Ben to the chat. Returns the message's id in notifications. */
function receive(chat: Conversation, ts: number): string {
  const senderSeq = chat.messages.length;
  const id = rowId(`${'01'.repeat(32)}:${senderSeq}`);
  chat.messages = [...chat.messages, { id, fromMe: false, text: 'Hello', ts }];
  return messageRefHex({ senderDeviceId: new Uint8Array(32).fill(1), senderSeq });
}

const NO_CHATS = { ...DEFAULT_NOTIFY_PREFS.categories, dm: false };

test.each([
  ['a message', {}, [{ title: 'Ben', body: '你有一条新消息' }]],
  [
    'one without names',
    { prefs: { preview: 'hidden' } },
    [{ title: 'Kelbo', body: '你有一条新通知' }],
  ],
  ['one in a muted chat', { muted: true }, []],
  ['one of a kind that is switched off', { prefs: { categories: NO_CHATS } }, []],
  ['any while all are switched off', { prefs: { receive: false } }, []],
] as const)('%s', async (_, choices, labels) => {
  const { notifyIncomingWhenBackground, labels: shown } = setUp(choices);
  await notifyIncomingWhenBackground({ peerDid: BEN, ref: 'one' });
  expect(shown()).toEqual(labels);
});

test('a message is notified once, until the user comes back or opens the chat', async () => {
  const { notifyIncomingWhenBackground: notify, ...rest } = setUp({});
  const { chat, labels, ledger, phone } = rest;
  await ledger.recordNotified('pushed');
  await notify({ peerDid: BEN, ref: 'pushed' });
  expect(labels()).toEqual([]);
  await Promise.all([notify({ peerDid: BEN, ref: 'one' }), notify({ peerDid: BEN, ref: 'one' })]);
  await notify({ peerDid: BEN, ref: 'two' });
  expect(labels()).toHaveLength(2);
  expect(phone.badge).toBe(3);
  await rest.onEnterConversation('chat');
  expect(labels()).toEqual([]);

  await notify({ peerDid: BEN, ref: receive(chat, 20) });
  await notify({ peerDid: BEN, ref: 'not here yet' });
  // The chat was marked as read in the list.
  chat.unread = 0;
  await rest.syncBadge();
  expect([labels().length, phone.badge]).toEqual([1, 0]);
  // The user has read messages that are newer than the remaining notification, perhaps on another
  // device.
  chat.lastReadTs = 50;
  await rest.syncBadge();
  expect(labels()).toEqual([]);

  chat.unread = 1;
  await notify({ peerDid: BEN, ref: 'three' });
  phone.current = 'active';
  await rest.dismissOwnBannersOnForeground();
  await notify({ peerDid: BEN, ref: 'four' });
  expect(labels()).toEqual([]);
});

test('a notification that is being shown when the user comes back disappears, too', async () => {
  const { notifyIncomingWhenBackground, presenter, phone, labels, ...rest } = setUp({});
  const { present } = presenter;
  presenter.present = async (ref, label) => {
    phone.current = 'active';
    await rest.dismissOwnBannersOnForeground();
    await present(ref, label);
  };
  await notifyIncomingWhenBackground({ peerDid: BEN, ref: 'one' });
  expect(labels()).toEqual([]);
});

test('a push notifies of a message while its sender’s name is still looked up', async () => {
  const name = createDeferred<PushSender>();
  const lookUpIdentity = vi.fn(() => name.promise);
  const { notifyIncomingWhenBackground, labels, ledger } = setUp({ lookUpIdentity });
  const notified = notifyIncomingWhenBackground({ peerDid: BEN, ref: 'one' });
  await vi.waitFor(() => expect(lookUpIdentity).toHaveBeenCalled());
  expect(await ledger.recordNotified('one')).toBe(true);
  name.resolve({ did: BEN });
  await notified;
  expect(labels()).toEqual([]);
});

test.each([
  { name: 'read on the phone', readElsewhere: 30, hasPushService: false, count: 0 },
  { name: 'read there but for one', readElsewhere: 20, hasPushService: true, count: 1 },
  { name: 'unread', readElsewhere: 10, hasPushService: false, count: 1 },
])('two messages of the night, $name: $count notifications', async ({ count, ...options }) => {
  const { notifyIncomingWhenBackground, chat, labels } = setUp(options);
  for (const ts of [20, 30]) {
    await notifyIncomingWhenBackground({ peerDid: BEN, ref: receive(chat, ts) });
  }
  expect(labels()).toHaveLength(count);
});

test.each<[string, Partial<Conversation>, titles: string[], hasPushService?: boolean]>([
  ['where no push comes', {}, ['Walks']],
  ['of a private group', { kind: 'privacy' }, ['Kelbo']],
  ['that were read elsewhere', { unread: 0 }, []],
  ['where pushes tell of them', {}, [], true],
])('messages of a group %s', async (_, group, titles, hasPushService = false) => {
  const { chat, labels, phone, ...notifications } = setUp({ hasPushService });
  const { notifyGroupWhenBackground, dismissOwnBannersOnForeground } = notifications;
  Object.assign(chat, { kind: 'group', name: 'Walks' }, group);
  for (let count = 0; count < 3; count += 1) await notifyGroupWhenBackground('chat');
  expect(labels().map(({ title }) => title)).toEqual(titles);
  phone.current = 'active';
  await dismissOwnBannersOnForeground();
  expect(labels()).toEqual([]);
});

test.each<[CallRecord['result'], ts: number, expected: string[]]>([
  ['missed', 11, ['未接来电']],
  ['missed', 10, []],
  ['rejected', 11, []],
])('a call that was %s at %d, when all until 10 was read', async (result, ts, expected) => {
  const { notifyCallRecord, syncBadge, chat, labels } = setUp({});
  const call = { result } as CallRecord;
  const message: ChatMessage = { id: rowId('call'), fromMe: false, text: '未接来电', ts, call };
  chat.messages = [message];
  await notifyCallRecord({ peerDid: BEN, ref: rowId('call'), message, notificationRef: 'push' });
  expect(labels().map(({ body }) => body)).toEqual(expected);
  // A later report of the call's end gives its record an earlier time. The user has read the chat
  // up to that time on another device.
  chat.messages = [{ ...message, ts: ts - 1 }];
  chat.lastReadTs = ts - 1;
  await syncBadge();
  expect(labels()).toEqual([]);
});
