import { expect, test, vi } from 'vitest';
import { createChatStoreSenders } from './chat-store-senders';

type Calls = Record<string, (...args: unknown[]) => unknown>;

/**
 * `slots` are the functions that the device's stores were given for sending. `asked` lists which
 * functions of the relay service were called, with their arguments.
 */
function setUp() {
  const slots: Record<string, Calls[string] | null> = {};
  const asked: unknown[][] = [];
  const setters = new Proxy(
    {},
    {
      get: (_, name: string) => (call: Calls[string] | null) => {
        slots[name.replace('set', '')] = call;
      },
    },
  );
  const relay = new Proxy(
    {},
    {
      get:
        (_, name) =>
        async (...args: unknown[]) =>
          void asked.push([name, ...args]),
    },
  );
  const stores = { chatStore: setters, contactService: setters, prefNotice: setters };
  const services = { groups: relay, lifecycle: relay, recovery: relay, sending: relay };
  const ports = { ...stores, ...services, pullPeer: Reflect.get(relay, 'pullPeer') };
  return { slots, asked, ...createChatStoreSenders(ports as never) };
}

const BEN = `did:zq:${'b'.repeat(32)}`;
const hlc = { l: 1, c: 0 };
const chat = { did: 'did', messages: [] };

test.each([
  ['MessageSender', [BEN, 'hi', { reuseSeq: 4 }], ['send', BEN, 'hi', { reuseSeq: 4 }]],
  ['GroupMessageSender', ['g', 'hi', { reuseSeq: 4 }], ['sendGroup', 'g', 'hi', { reuseSeq: 4 }]],
  [
    'ReactionSender',
    [{ peerDid: 'did' }, 'id', '👍', 'add'],
    ['sendReactionWire', 'did', 'id', '👍', 'add'],
  ],
  [
    'ReactionSender',
    [{ groupId: 'g' }, 'id', '👍', 'add'],
    ['sendGroupReactionWire', 'g', 'id', '👍', 'add'],
  ],
  [
    'EditSender',
    [{ peerDid: 'did' }, 'id', 'hi', hlc, undefined, 5],
    ['sendEditWire', 'did', 'id', 'hi', hlc, undefined, 5],
  ],
  [
    'EditSender',
    [{ privacyGroupId: 'p' }, 'id', 'hi', hlc, undefined, 5],
    ['sendPrivacyGroupEditWire', 'p', 'id', 'hi', undefined, 5],
  ],
  ['ReadReceiptSender', ['did', []], ['sendReceipt', 'did', [], 'read']],
  ['PeerPullHandler', [chat], ['pullPeerNow', 'did']],
  ['PeerPullHandler', [{ ...chat, did: '', groupId: 'g' }], ['pullGroupNow', 'g']],
  ['CatchUpBeforeDelete', [chat], ['pullPeer', 'did']],
])('%s of %j', async (slot, args, expected) => {
  const { slots, asked, bindSenders } = setUp();
  bindSenders();
  await slots[slot]?.(...args);
  expect(asked).toEqual([expected]);
});

test('without a relay only those stay that can do without', () => {
  const { slots, bindSenders, unbindSenders } = setUp();
  bindSenders();
  expect(Object.values(slots)).not.toContain(null);
  unbindSenders();
  const left = Object.keys(slots).filter((name) => slots[name]);
  expect(left.sort()).toEqual([
    'CatchUpBeforeDelete',
    'GroupMeetingRecordBroadcaster',
    'GroupSystemBroadcaster',
  ]);
});

test('nobody waits for a broadcast', () => {
  const { slots, asked, bindSenders } = setUp();
  bindSenders();
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(slots.GroupSystemBroadcaster?.('g', 'joined')).toBeUndefined();
  expect(asked).toEqual([['broadcastGroupSystem', 'g', 'joined']]);
});
