import { hexToBytes } from '@noble/hashes/utils.js';
import { beforeEach, expect, test, vi } from 'vitest';
import { configureMessageDeps } from '@/core/message-deps';
import { canonicalDid } from '@/lib/did';
import type { Conversation } from '@/services/chat/chat-records';
import { encodeReceipt, frameText } from '@/services/chat/codecs/payloads';
import { chat, message } from '@/services/chat/messages/chat-fixture';
import type { ReceiptCache } from '@/services/chat/messages/receipt-exclusions';
import { encodePrivacyLeave } from '@/services/groups/privacy/privacy-leave';
import { encodeCallSignal } from '@/services/relay/call-signal';
import { type ContentEnvelope, encodeEnvelope } from '@/services/relay/content-envelope';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { AccountSyncNotice, AccountSyncScope } from '@/services/wire/gen/common-v1-message';
import { messageRefHex } from '@/services/wire/message-ref';
import { CALL_MSG_TYPE, MSG_TYPE } from '@/services/wire/message-types';
import { createMessageDispatcher } from './message-dispatcher';

const [ANN, BEN] = ['aa'.repeat(16), 'bb'.repeat(16)];
const DEVICE = 'dd'.repeat(16);
const didOf = (body: string) => `did:zq:${body}`;
const NOW = Date.now();

beforeEach(() => {
  const kv = new Map<string, unknown>();
  configureMessageDeps({
    kv: {
      get: async (key) => kv.get(key) ?? null,
      set: async (key, value) => void kv.set(key, value),
      remove: async () => {},
      keysWithPrefix: async () => [],
      removeMany: async () => {},
    },
  });
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

/** Sets up the dispatcher on Ann's phone. Without `chats`, it hasn't loaded them yet. */
function setUp({ refuses = '', blocks = '', chats = [] as Conversation[] } = {}) {
  const caches = new Map<string, ReceiptCache>();
  const myGroups = vi.fn(async () => {});
  const ports = {
    refreshBlocksFromStore: vi.fn(async () => []),
    refreshAfterContactChange: vi.fn(async () => {}),
    refreshBeforeRefusal: vi.fn(async () => {}),
    refreshAccountConvPrefs: vi.fn(async () => {}),
    refreshAccountPrefs: vi.fn(async () => {}),
    applyLeave: vi.fn(async () => {}),
    myGroupsSyncHandler: () => myGroups,
    repeatMeetingAnswers: vi.fn(async () => {}),
    rememberAuthenticatedMeetingAnswer: vi.fn(),
    flushMeetingAnswers: async () => {},
    handleInboundSettled: vi.fn(async () => {}),
    notePushedRefDecoded: vi.fn(),
    ingestGroupKey: vi.fn(async () => {}),
    onGroupKeyReq: vi.fn(async () => {}),
    applyMemberReceipt: vi.fn(),
    markSentRead: vi.fn(),
    markSentDelivered: vi.fn(),
    receiptCacheFor: async (_peer: string, device: string, kind: string) =>
      caches.get(device + kind) ?? null,
    storeReceiptCache: async (_peer: string, device: string, kind: string, cache: ReceiptCache) =>
      void caches.set(device + kind, cache),
    allowsIncomingMsg: (peer: string) => peer !== refuses && peer !== blocks,
    isBlocked: (peer: string) => peer === blocks,
    applyIncomingReaction: vi.fn(),
    applyIncomingEditByPeer: vi.fn(),
    appendSyncedSent: vi.fn(),
    appendIncomingMessage: vi.fn(() => 'accepted' as const),
    isLoaded: () => chats.length > 0,
    snapshot: () => chats,
    recordRejected: vi.fn(async () => {}),
    recordMissed: vi.fn(async () => {}),
    recordAccepted: vi.fn(async () => {}),
    ownCopies: { fetchFor: async () => false },
  };
  const { mergeDecrypted } = createMessageDispatcher({
    ...{ chats: ports, chatStore: ports, contactStore: ports, contactsSync: ports, groups: ports },
    ...{ meetingAnswers: ports, receipts: ports, signaling: ports, ...ports },
  });

  const receive = (
    messageType: number,
    plaintext: Uint8Array | null,
    { from = BEN, to = ANN, ...rest }: { from?: string; to?: string } & Partial<RelayEnvelope> = {},
  ) =>
    mergeDecrypted(
      {
        ...{ sender: hexToBytes(from), receiver: hexToBytes(to), deviceId: hexToBytes(DEVICE) },
        ...{ seq: 7, hlc: { l: NOW, c: 1 }, timestamp: NOW, serverTimestamp: NOW },
        ...{ bundle: { senderId: hexToBytes(from), body: new Uint8Array(), wraps: [] } as never },
        ...{ messageType, plaintext, ...rest },
      },
      hexToBytes(ANN),
      'waku',
    );
  /**
   * The names of the ports that were called. `notePushedRefDecoded` is left out, because most
   * messages call it.
   */
  const reached = () =>
    Object.entries({ ...ports, myGroups }).flatMap(([name, port]) =>
      vi.isMockFunction(port) && port.mock.calls.length > 0 && name !== 'notePushedRefDecoded'
        ? [name]
        : [],
    );
  return { ...ports, myGroups, receive, reached };
}

const {
  ACCOUNT_SYNC_SCOPE_BLOCKS: BLOCKS,
  ACCOUNT_SYNC_SCOPE_CONTACTS: CONTACTS,
  ACCOUNT_SYNC_SCOPE_CONV_PREFS: CONV_PREFS,
  ACCOUNT_SYNC_SCOPE_MY_GROUPS: MY_GROUPS,
  ACCOUNT_SYNC_SCOPE_PRIVACY_PREFS: PRIVACY_PREFS,
} = AccountSyncScope;
const notice = (...scopes: AccountSyncScope[]) => AccountSyncNotice.encode({ scopes }).finish();
const leave = encodePrivacyLeave('1'.repeat(32), '2'.repeat(64));
const text = frameText('hi');
const content = (envelope: Partial<ContentEnvelope>) => encodeEnvelope({ msgType: 0, ...envelope });
const own = { from: ANN };
const toBen = { from: ANN, to: BEN };
const { ACCOUNT_SYNC, SYSTEM, GROUP_KEY_DIST, GROUP_KEY_REQ, GROUP_READ, READ } = MSG_TYPE;
const receipt = encodeReceipt([{ deviceId: hexToBytes(DEVICE), seq: 3 }]);

test.each([
  [
    'blocks changed on another device',
    ACCOUNT_SYNC,
    notice(BLOCKS),
    own,
    ['refreshBlocksFromStore'],
  ],
  [
    'contacts, which bring the blocks',
    ACCOUNT_SYNC,
    notice(CONTACTS, BLOCKS),
    own,
    ['refreshAfterContactChange'],
  ],
  [
    'preferences',
    ACCOUNT_SYNC,
    notice(CONV_PREFS, PRIVACY_PREFS),
    own,
    ['refreshAccountConvPrefs', 'refreshAccountPrefs'],
  ],
  ['groups', ACCOUNT_SYNC, notice(MY_GROUPS), own, ['myGroups']],
  ['a new own device', ACCOUNT_SYNC, notice(), own, ['repeatMeetingAnswers']],
  ['a damaged notice', ACCOUNT_SYNC, Uint8Array.of(10, 9), own, []],
  ['a notice of somebody else', ACCOUNT_SYNC, notice(BLOCKS), {}, []],
  ['a notice to somebody else', ACCOUNT_SYNC, notice(BLOCKS), toBen, []],
  ['a group left on another device', SYSTEM, leave, own, ['applyLeave']],
  ['somebody who wants this device out of a group', SYSTEM, leave, {}, []],
  ['a system message that is none', SYSTEM, text, {}, ['appendIncomingMessage', 'recordAccepted']],
  ['a group key', GROUP_KEY_DIST, text, {}, ['ingestGroupKey']],
  ['who asks for a group key', GROUP_KEY_REQ, text, {}, ['onGroupKeyReq']],
  ['who asks another', GROUP_KEY_REQ, text, toBen, []],
  ['a group read', GROUP_READ, receipt, {}, ['applyMemberReceipt']],
  ['a group read here', GROUP_READ, receipt, toBen, []],
  ['a receipt', READ, receipt, {}, ['markSentRead']],
  ['a receipt that this identity sent', READ, receipt, toBen, []],
  ['a text that did not open', MSG_TYPE.MESSAGE, null, {}, []],
  ['a text', MSG_TYPE.MESSAGE, text, {}, ['appendIncomingMessage', 'recordAccepted']],
  ['a text from another own device', MSG_TYPE.MESSAGE, text, toBen, ['appendSyncedSent']],
  ['an edit of nothing', MSG_TYPE.EDIT, content({}), {}, []],
  ['a damaged reaction', MSG_TYPE.REACTION, Uint8Array.of(10, 9), {}, []],
] as const)('%s', async (_, type, plaintext, parties, expected) => {
  const { receive, reached } = setUp();
  await receive(type, plaintext, parties);
  expect(reached()).toEqual(expected);
});

test('a message comes with its place in the conversation', async () => {
  const { receive, appendIncomingMessage, appendSyncedSent, recordRejected } = setUp();
  appendIncomingMessage.mockReturnValueOnce('rejected' as never);
  await receive(MSG_TYPE.MESSAGE, text);
  const message = {
    ...{ id: `${DEVICE}:7`, text: 'hi', ts: NOW },
    order: { l: NOW, c: 1, dev: DEVICE, seq: 7 },
  };
  const ref = messageRefHex({ senderDeviceId: hexToBytes(DEVICE), senderSeq: 7 });
  expect(appendIncomingMessage).toHaveBeenCalledWith(didOf(BEN), {
    ...message,
    ref,
    storedAt: NOW,
  });
  expect(recordRejected).toHaveBeenCalledWith(didOf(BEN), DEVICE, 7);

  await receive(MSG_TYPE.MESSAGE, text, toBen);
  expect(appendSyncedSent).toHaveBeenCalledWith(didOf(BEN), { ...message, seq: 7 });
});

test.each([
  { name: 'the first one that this phone can read', missed: [1, 6] },
  { name: 'a group key before any text', type: GROUP_KEY_DIST, missed: [1, 6] },
  { name: 'one after a month', last: 30, missed: [4, 6] },
  { name: 'one after two days', last: 2 },
  { name: 'one that a store has kept for a month, like the one before', last: 30, sent: 30 },
])('a message shows which earlier texts can’t come any more: $name', async (row) => {
  const { type = MSG_TYPE.MESSAGE, last, sent = 0, missed } = row;
  const daysAgo = (days: number) => NOW - days * 24 * 3_600_000;
  // The first text was sent again after the second, so its number is higher.
  const messages = [3, 2].flatMap((number) => {
    const order = { l: 1, c: 0, dev: DEVICE, seq: number };
    return last ? message(`${number}`, daysAgo(last), { order }) : [];
  });
  const { receive, recordMissed } = setUp({ chats: [chat({ did: canonicalDid(BEN), messages })] });
  const stamp = daysAgo(sent);
  await receive(type, text, { hlc: { l: stamp, c: 0 }, timestamp: stamp });
  expect(recordMissed.mock.calls).toEqual(missed ? [[didOf(BEN), DEVICE, missed]] : []);
});

test('if a live message comes before those that wait in a store, none of these counts as missing', async () => {
  const { receive, recordAccepted } = setUp({ chats: [chat({ did: canonicalDid(BEN) })] });
  await receive(MSG_TYPE.MESSAGE, text, { seq: 900 });
  recordAccepted.mockClear();
  await receive(MSG_TYPE.MESSAGE, text, { seq: 400 });
  await receive(MSG_TYPE.MESSAGE, text, { seq: 402 });
  expect(recordAccepted.mock.calls).toEqual([
    [didOf(BEN), DEVICE, 400, 899],
    [didOf(BEN), DEVICE, 400],
    [didOf(BEN), DEVICE, 402],
  ]);
});

test('reactions and edits find their message', async () => {
  const { receive, applyIncomingReaction, applyIncomingEditByPeer } = setUp();
  const targetMsgId = frameText(`${DEVICE}:3`);
  const reaction = { targetMsgId, reactorDid: hexToBytes(BEN), emoji: '👍', op: 1 };
  await receive(MSG_TYPE.REACTION, content({ reaction }));
  await receive(MSG_TYPE.REACTION, content({ reaction: { ...reaction, op: 2 } }), toBen);
  expect(applyIncomingReaction.mock.calls).toEqual([
    [didOf(BEN), `${DEVICE}:3`, didOf(BEN), '👍', 'add'],
    [didOf(BEN), `${DEVICE}:3`, 'me', '👍', 'remove'],
  ]);

  const anchorMsgId = { senderDeviceId: hexToBytes(DEVICE), senderSeq: 3 };
  await receive(MSG_TYPE.EDIT, content({ anchorMsgId, bodyInline: 'new' }));
  await receive(MSG_TYPE.EDIT, content({ anchorMsgId, bodyInline: 'sent late', editedAt: 5 }));
  const editor = { did: didOf(BEN), deviceHex: DEVICE };
  expect(applyIncomingEditByPeer.mock.calls).toEqual([
    [didOf(BEN), `${DEVICE}:3`, 'new', NOW, editor, undefined],
    [didOf(BEN), `${DEVICE}:3`, 'sent late', 5, editor, undefined],
  ]);
});

test('nobody blocked goes on talking by changing what they wrote before', async () => {
  const { receive, reached, refreshBeforeRefusal, ...chats } = setUp({ blocks: didOf(BEN) });
  // What they write doesn't wait for the user's contacts.
  refreshBeforeRefusal.mockReturnValue(new Promise(() => {}));
  const anchorMsgId = { senderDeviceId: hexToBytes(DEVICE), senderSeq: 3 };
  const targetMsgId = frameText(`${DEVICE}:3`);
  const reaction = { targetMsgId, reactorDid: hexToBytes(BEN), emoji: 'hey!', op: 1 };
  await receive(MSG_TYPE.EDIT, content({ anchorMsgId, bodyInline: 'still here' }));
  await receive(MSG_TYPE.REACTION, content({ reaction }));
  expect(reached()).toEqual(['refreshBeforeRefusal']);

  await receive(MSG_TYPE.REACTION, content({ reaction }), toBen);
  expect(chats.applyIncomingReaction).toHaveBeenCalledOnce();
});

test('nobody is refused before it is known whom another own device has added', async () => {
  const { receive, reached, refreshBeforeRefusal } = setUp({ refuses: didOf(BEN) });
  refreshBeforeRefusal.mockRejectedValueOnce(new Error('offline'));
  await expect(receive(MSG_TYPE.MESSAGE, text)).rejects.toThrow('offline');
  expect(reached()).toEqual(['refreshBeforeRefusal']);
});

test('a receipt that does not open acknowledges no more than the last that did', async () => {
  const { receive, markSentDelivered } = setUp();
  const ackMarks = [{ senderDeviceId: hexToBytes(DEVICE), watermarkSeq: 99 }];
  await receive(MSG_TYPE.DELIVERED, null, { ackMarks });
  expect(markSentDelivered).not.toHaveBeenCalled();
  await receive(MSG_TYPE.DELIVERED, receipt);
  await receive(MSG_TYPE.DELIVERED, null, { ackMarks });
  const upToThree = [didOf(BEN), [{ deviceHex: DEVICE, seq: 3 }], new Map()];
  expect(markSentDelivered.mock.calls).toEqual([upToThree, upToThree]);
});

test('calls go to who handles them, and pushes learn what they announced', async () => {
  const {
    receive,
    handleInboundSettled,
    notePushedRefDecoded,
    rememberAuthenticatedMeetingAnswer,
  } = setUp();
  const accept = (deviceId: Uint8Array) =>
    encodeCallSignal({ meetingId: 'A'.repeat(22), ts: NOW, deviceId });
  await receive(CALL_MSG_TYPE.ACCEPT, accept(hexToBytes(DEVICE)), toBen);
  await receive(CALL_MSG_TYPE.ACCEPT, accept(new Uint8Array(16)), toBen);
  await receive(CALL_MSG_TYPE.INVITE_AUDIO, text);
  await receive(CALL_MSG_TYPE.INVITE_AUDIO, null);
  await receive(MSG_TYPE.MESSAGE, text);

  const call = { peerDid: didOf(BEN), fromSelf: true, context: { accountDid: didOf(ANN) } };
  expect(handleInboundSettled.mock.calls[0]).toMatchObject([
    { ...call, context: { source: 'waku' } },
  ]);
  expect(handleInboundSettled).toHaveBeenCalledTimes(4);
  expect(rememberAuthenticatedMeetingAnswer).toHaveBeenCalledExactlyOnceWith(
    { meetingId: 'A'.repeat(22), ts: NOW, deviceId: DEVICE },
    didOf(ANN),
    DEVICE,
  );
  const kinds = notePushedRefDecoded.mock.calls.map(([, kind]) => kind);
  expect(kinds).toEqual(['call', 'call', null, 'other']);
});
