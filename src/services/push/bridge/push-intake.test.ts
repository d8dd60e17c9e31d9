import { expect, onTestFinished, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { sessionIdOf } from '@/services/account/conv-prefs/conv-session-id';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { createNotifLedger } from '@/services/push/notif-ledger';
import { DEFAULT_NOTIFY_PREFS } from '@/services/push/notify-rules';
import { handlePushMessage } from '@/services/push/receive/push-receiver';
import { messageRefHex } from '@/services/wire/message-ref';
import { createChatSessions } from './chat-sessions';
import { createNotifyChoices } from './notify-choices';
import { createPushIntake } from './push-intake';

const [ANN, BEN] = [canonicalDid('a'.repeat(32)), canonicalDid('b'.repeat(32))] as const;
const SENDER = new Uint8Array(32).fill(1);
const MESSAGE: ChatMessage = {
  id: rowId(`${'01'.repeat(32)}:7`),
  fromMe: false,
  text: 'Hello',
  ts: 20,
};

/** Ann's app is in the background. She has read her chat with Ben until `lastReadTs`. */
function setUp({ messages = [MESSAGE], lastReadTs = 0, hasStore = true }) {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  const unread = messages.filter(({ ts }) => ts > lastReadTs).length;
  const chat: Conversation = {
    ...{ id: 'chat', did: BEN, unread, muted: false, messages, hasMore: false, lastReadTs },
  };
  const others: Conversation[] = [];
  const stored = new Map<string, unknown>();
  const presenter = {
    present: vi.fn(async (_: string) => {}),
    presentCall: async () => {},
    dismiss: vi.fn(async (_: string) => {}),
    setBadge: async () => {},
  };
  const contacts = { findContactByDid: async () => null };
  const intake = createPushIntake({
    appState: { current: 'background' },
    accounts: { listAccounts: () => [{ did: ANN, method: 'google' }], currentIdentity: () => ANN },
    accountFacts: async () => ({ loggedIn: true, activeDid: ANN }),
    messages: { pullForPush: async () => (hasStore ? 0 : -1), syncOffline: async () => -1 },
    ownerOfDevice: async () => BEN,
    sessions: createChatSessions({
      getConversations: () => [...others, chat],
      conversationSessionId: (id) =>
        (id === 'chat' && sessionIdOf({ kind: 'peer', peerDid: BEN }, ANN)) || id,
      totalUnread: () => chat.unread,
    }),
    contacts,
    convPrefs: { isConvMuted: () => false },
    choices: createNotifyChoices({
      identityContext: { currentIdentity: () => ANN },
      prefs: { loadCachedNotifyPrefs: async () => DEFAULT_NOTIFY_PREFS },
      contacts,
    }),
    ledger: createNotifLedger({
      kvGet: async (key) => stored.get(key),
      kvSet: async (key, value) => void stored.set(key, value),
      now: () => 40,
      presenter,
    }),
    presenter,
    syncBadge: async () => {},
    fetchReadMarks: async () => {},
    onCall: async () => {},
  });
  return {
    presenter,
    chat: { own: chat, others },
    push(senderSeq = 7) {
      const ref = messageRefHex({ senderDeviceId: SENDER, senderSeq });
      return handlePushMessage({ v: '1', kind: '1', ref }, intake);
    },
  };
}

test.each([
  ['unread', {}, 1],
  ['read in the app', { lastReadTs: 20 }, 0],
  ['not fetched yet', { messages: [], lastReadTs: 30, hasStore: false }, 1],
])('a push comes twice for a message that is %s: %d notifications', async (_, chat, count) => {
  const { presenter, push } = setUp(chat);
  await push();
  await push();
  expect(presenter.present).toHaveBeenCalledTimes(count);
});

test('a push for a message that nobody has sent leaves nothing, whatever else is unread', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { presenter, push } = setUp({});
  const pushed = push(8);
  await vi.runAllTimersAsync();
  await pushed;
  expect(presenter.present).toHaveBeenCalledOnce();
  expect(presenter.dismiss).toHaveBeenCalledOnce();
});

test('what was read in another chat under the name of a message doesn’t keep its push quiet', async () => {
  const { presenter, push, chat } = setUp({});
  chat.others.push({
    ...chat.own,
    id: 'group',
    did: NOBODY,
    groupId: 'ee'.repeat(16),
    lastReadTs: 20,
  });
  await push();
  expect(presenter.present).toHaveBeenCalledOnce();
});
