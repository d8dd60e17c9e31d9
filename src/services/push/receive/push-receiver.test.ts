import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { acctTag } from '@/services/push/account-tag';
import { createNotifLedger } from '@/services/push/notif-ledger';
import { handlePushMessage, type PushReceivePorts } from './push-receiver';

const ANN = canonicalDid('a'.repeat(32));
const BEN = canonicalDid('b'.repeat(32));
const PUSH = { v: '1', kind: '1', ref: 'ab12', acct: acctTag(ANN), s: 'b'.repeat(32), sn: 'Ben' };

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => void vi.useRealTimers());

/** Ann's phone with the app in the background. The push announces a message from Ben. */
function setUp(ports: Partial<PushReceivePorts> = {}) {
  const unread = new Map<string, number>();
  const shown = new Map<string, string>();
  const stored = new Map<string, unknown>();
  const ledger = createNotifLedger({
    kvGet: async (key) => stored.get(key),
    kvSet: async (key, value) => void stored.set(key, value),
    presenter: { dismiss: async (ref) => void shown.delete(ref), setBadge: async () => {} },
    now: () => 1,
  });
  const phone = {
    listDids: () => [ANN, BEN],
    activeDid: () => ANN,
    accountFacts: async () => ({ loggedIn: true, activeDid: ANN }),
    isForeground: () => false,
    previewLevel: async () => 'sender',
    syncForPush: vi.fn(async () => {
      unread.set('ben', (unread.get('ben') ?? 0) + 1);
      return 1;
    }),
    // The chat begins with its first message.
    sessionOf: async () => (unread.size > 0 ? 'ben' : null),
    isRead: async () => false,
    isUnread: (_, session) => (unread.get(session) ?? 0) > 0,
    localPerson: async () => null,
    isKindWanted: async () => true,
    isMuted: () => false,
    onCall: vi.fn(async () => {}),
    onUnroutableCall: vi.fn(),
    presenter: { present: async (ref, { title }) => void shown.set(ref, title) },
    ledger,
    ...ports,
  } satisfies PushReceivePorts;
  return {
    phone,
    unread,
    sessions: async () => (await ledger.readLedger()).map(({ sessionId }) => sessionId),
    titles: () => [...shown.values()],
    async push(data: Record<string, string> = PUSH) {
      const handled = handlePushMessage(data, phone);
      await vi.runAllTimersAsync();
      return (await handled).reason;
    },
  };
}

test('a message is notified once, and its notification belongs to its chat', async () => {
  const { push, titles, sessions } = setUp();
  expect(await push()).toBe('presented');
  expect(titles()).toEqual(['Ben']);
  expect(await sessions()).toEqual(['ben']);
  expect(await push()).toContain('已处理过');
});

test('nothing shows for what is damaged, for others, or in front of the user', async () => {
  const { phone, push, titles } = setUp();
  expect(await push({ ...PUSH, kind: '9' })).toBe('下发体解析失败');
  expect(await push({ ...PUSH, acct: '0123456789abcdef' })).toContain('01234567…');
  expect(await push({ ...PUSH, acct: acctTag(BEN) })).toContain('other-identity');
  expect(phone.syncForPush).not.toHaveBeenCalled();
  phone.isForeground = () => true;
  expect(await push()).toBe('foreground');
  expect(phone.syncForPush).toHaveBeenCalledOnce();
  expect(titles()).toEqual([]);
});

test('a call goes its own way', async () => {
  const onCall = vi.fn(() => Promise.reject(new Error('busy')));
  const { phone, push } = setUp({ onCall });
  expect(await push({ ...PUSH, kind: '3' })).toBe('call');
  await push({ ...PUSH, kind: '3', acct: 'ff' });
  expect(onCall).toHaveBeenCalledOnce();
  expect(phone.onUnroutableCall).toHaveBeenCalledOnce();
});

test.each<[string, Partial<PushReceivePorts>, string[]]>([
  ['it came to nothing', { syncForPush: async () => 0 }, []],
  ['nobody counted', { syncForPush: async () => -1 }, ['Ben']],
  ['the store is away', { syncForPush: () => Promise.reject(new Error('offline')) }, ['Ben']],
  ['it is from nobody known', { sessionOf: async () => null }, []],
  ['the chat is muted', { isMuted: () => true }, []],
  ['the user wants none', { isKindWanted: async () => false }, []],
])('what shows in the end when %s', async (_, ports, expected) => {
  const { push, titles } = setUp(ports);
  await push();
  expect(titles()).toEqual(expected);
});

test.each<[boolean, string, Partial<PushReceivePorts>]>([
  [false, 'its push has notified', {}],
  [false, 'the open app has fetched it', { isForeground: () => true }],
  [
    true,
    'the open app could not fetch it',
    { isForeground: () => true, syncForPush: async () => -1 },
  ],
  [true, 'it lacked a key when its push came', { syncForPush: async () => 0 }],
])('a message may still notify when it arrives: %s, if %s', async (expected, _, ports) => {
  const { push, phone } = setUp(ports);
  await push();
  expect(await phone.ledger.recordNotified(PUSH.ref)).toBe(expected);
});

test('a message that the relay brought first keeps its notification', async () => {
  const { push, titles, sessions, unread } = setUp({ syncForPush: async () => 0 });
  unread.set('ben', 1);
  await push();
  expect(titles()).toEqual(['Ben']);
  expect(await sessions()).toEqual(['ben']);
});

test('a message that the store lists some seconds late keeps its notification', async () => {
  const { push, phone, titles, unread } = setUp({ syncForPush: async () => 0 });
  const pushed = push();
  setTimeout(() => unread.set('ben', 1), 5000);
  expect(await pushed).toBe('presented');
  expect(titles()).toEqual(['Ben']);
  expect(await phone.ledger.recordNotified(PUSH.ref)).toBe(false);
});

test('a fetch that hangs does not keep the process', async () => {
  const { push, titles } = setUp({ syncForPush: () => new Promise(() => {}) });
  expect(await push()).toBe('presented');
  expect(titles()).toEqual(['Ben']);
});
