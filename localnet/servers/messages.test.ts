import { afterAll, beforeAll, expect, test } from 'vitest';
import { loadWakuNative } from '@/platform/waku/waku-native';
import { hlcEncode10, sessionAddr } from '@/services/relay/addresses';
import { MSG_TYPE } from '@/services/wire/message-types';
import { encodeMessage, type Message } from '@/services/wire/relay-codec';
import { WAIT_MS } from '../../test/patience.ts';
import { type LocalNetwork, startLocalNetwork } from '../network.ts';
import { base64, registerPhone, type TestPhone } from '../test-phone.ts';
import { fileMessage } from './messages.ts';

let network: LocalNetwork;
let ann: TestPhone;
let ben: TestPhone;

beforeAll(async () => {
  network = await startLocalNetwork();
  ann = await registerPhone(network, 'ann@example.com');
  ben = await registerPhone(network, 'ben@example.com');
});
afterAll(() => network.stop());

const bytes = (text: string) => new Uint8Array(Buffer.from(text, 'base64'));
const NOW = 1_700_000_000_000;

/** A message from Ann to Ben, unless `rest` says otherwise. */
const message = (seq: number, l: number, rest: Partial<Message> = {}): Message => ({
  messageContent: Uint8Array.of(seq),
  sender: bytes(ann.did),
  receiver: bytes(ben.did),
  timestamp: l,
  messageId: { senderDeviceId: bytes(ann.device.deviceId), senderSeq: seq },
  hlc: { physicalTime: l, logicalCounter: 0 },
  messageType: MSG_TYPE.MESSAGE,
  ...rest,
});
const file = (sent: Message, topic = '/im/1/x/proto') =>
  fileMessage(network.state, NOW, topic, encodeMessage(sent));

/** Stores a message as if Ann had the right to write in every group. */
const forge = (sent: Message) => network.forgeStored(encodeMessage(sent));

type Cursor = { hlc: string; senderDeviceId: string; senderSeq: string };
async function pull(address: Uint8Array, startToPullIndex?: Cursor, limit = 2) {
  const { did, device } = ben;
  const reply = await ben.ask('/v1/messages', {
    did,
    deviceId: device.deviceId,
    sessionId: base64(address),
    limit,
    ...(startToPullIndex && { startToPullIndex }),
  });
  return { ...reply, seqs: reply.messages.map(({ messageId }) => Number(messageId.senderSeq)) };
}

test('keeps what the relay carried, also when nobody listened', async () => {
  const [relay] = network.config.RELAYS;
  const address = relay?.wakuMultiaddrs[0] ?? '';
  const node = await loadWakuNative();
  await node.newNode(JSON.stringify({ clusterID: 1, shards: [0], keepAliveInterval: 20 }));
  await node.start();
  await node.connect(address, WAIT_MS);
  const cat = await registerPhone(network, 'cat@example.com');
  const sent = encodeMessage(message(1, NOW, { receiver: bytes(cat.did) }));
  const draft = { payload: base64(sent), contentTopic: '/im/1/cat/proto', ephemeral: true };
  const publish = (text: string) =>
    node.lightpushPublish(text, '/waku/2/rs/1/0', relay?.peerId ?? '', WAIT_MS);
  const heard: Uint8Array[] = [];
  const stopHearing = network.overhear((_topic, payload) => heard.push(payload));
  expect(await publish(JSON.stringify(draft))).toBe('{}');
  expect(heard).toEqual([sent]);
  stopHearing();
  // The same message again, as a phone publishes it if the answer was lost.
  expect(await publish(JSON.stringify(draft))).toBe('{}');
  await node.stop();

  const { messages } = await pull(sessionAddr(bytes(cat.did), bytes(ann.did)));
  expect(messages).toEqual([
    {
      sender: ann.did,
      receiver: cat.did,
      messageId: { senderDeviceId: ann.device.deviceId, senderSeq: '1' },
      hlc: { physicalTime: String(NOW) },
      timestamp: String(NOW),
      serverTimestamp: expect.stringMatching(/^\d+$/),
      messageType: 'MESSAGE_TYPE_MESSAGE',
      messageContent: 'AQ==',
    },
  ]);
});

test('a message that comes late with an old clock is still ahead of the cursors', async () => {
  const session = sessionAddr(bytes(ann.did), bytes(ben.did));
  file(message(1, NOW));
  file(message(3, NOW + 10));
  file(message(2, NOW + 5));
  const first = await pull(session);
  expect(first).toMatchObject({ seqs: [1, 3], reachedEnd: false });
  const second = await pull(session, first.maxPullIndex);
  expect(second).toMatchObject({ seqs: [2], reachedEnd: true });
  expect(second.messages[0]?.hlc.physicalTime).toBe(String(NOW + 5));

  expect(await pull(session, second.maxPullIndex)).toMatchObject({
    seqs: [],
    maxPullIndex: second.maxPullIndex,
    reachedEnd: true,
  });
  // Apps don't only use the server's cursors. They also make one from a message that they have
  // already handled.
  const own = {
    hlc: base64(hlcEncode10({ l: NOW, c: 0 })),
    senderDeviceId: ann.device.deviceId,
    senderSeq: '1',
  };
  expect((await pull(session, own)).seqs).toEqual([3, 2]);
});

test('group messages lie under the address of their group, pairings nowhere', async () => {
  const group = new Uint8Array(32).fill(7);
  forge(message(11, NOW, { receiver: group, messageType: 16 }));
  forge(message(12, NOW, { receiver: group, hlc: undefined }));
  const { messages } = await pull(group);
  // Message types that the schema doesn't name are returned as numbers.
  expect(messages).toMatchObject([{ messageId: { senderSeq: '11' }, messageType: '16' }]);

  const toSelf = sessionAddr(bytes(ann.did), bytes(ann.did));
  file(message(13, NOW, { receiver: bytes(ann.did) }), '/quenda/pair/x');
  fileMessage(network.state, NOW, '/im/1/x/proto', Uint8Array.of(255, 255));
  expect((await pull(toSelf)).seqs).toEqual([]);
});

test('lists the reactions to a message', async () => {
  const group = new Uint8Array(32).fill(8);
  const target = { senderDeviceId: bytes(ben.device.deviceId), senderSeq: 300 };
  const reaction = { receiver: group, messageType: MSG_TYPE.REACTION, anchorMsgId: target };
  forge(message(21, NOW, reaction));
  forge(message(22, NOW, { ...reaction, anchorMsgId: { ...target, senderSeq: 301 } }));
  const targetMsgId = Buffer.concat([
    target.senderDeviceId,
    Buffer.from('000000000000012c', 'hex'),
  ]);
  const ask = { targetMsgId: base64(targetMsgId), addr: base64(group), scope: 'g' as const };
  const { reactions } = await ben.ask('/v1/reactions/list', ask);
  expect(reactions).toMatchObject([{ messageId: { senderSeq: '21' } }]);
});

test('senders are strangers until there is a contact', async () => {
  const dan = await registerPhone(network, 'dan@example.com');
  file(message(31, NOW, { receiver: bytes(dan.did) }));
  expect(await dan.ask('/v1/relations/stranger', { did: dan.did })).toEqual({
    strangerList: [ann.did],
  });
  await dan.ask('/v1/relations/upsert', {
    edge: { ownerDid: dan.did, peerDid: ann.did, state: 'RELATION_STATE_SINGLE' },
  });
  expect(await dan.ask('/v1/relations/stranger', { did: dan.did })).toEqual({ strangerList: [] });
});

test('only those may call and see an identity whom it lets', async () => {
  const { did, ask } = await registerPhone(network, 'eve@example.com');
  const call = () => file(message(41, NOW, { receiver: bytes(did), messageType: 18 }));
  const see = () => ann.ask('/v1/presence/batch-get', { subjectDids: [ann.did, did] });
  const presence = { coarseSeen: 'COARSE_SEEN_ONLINE' as const, lastSeenTs: String(Date.now()) };
  await ask('/v1/presence/put', { presence: { subjectDid: did, ...presence } });
  expect((await see()).views).toEqual([
    { subjectDid: ann.did, coarseSeen: 'COARSE_SEEN_UNSPECIFIED', visible: false },
    { subjectDid: did, coarseSeen: 'COARSE_SEEN_UNSPECIFIED', visible: false },
  ]);
  expect(call).not.toThrow();

  await ask('/v1/privacy/put', {
    prefs: {
      ownerDid: did,
      whoCanMsg: 'PRIVACY_SCOPE_ANYONE',
      whoCanSee: 'PRIVACY_SCOPE_ALLOWLIST',
      whoCanCall: 'PRIVACY_SCOPE_CONTACTS',
      msgAllowlist: [],
      seeAllowlist: [ann.did],
      callAllowlist: [],
      hideReadReceipt: false,
      version: '0',
    },
  });
  expect(call).toThrow('ERR_CALL_NOT_ALLOWED');
  expect((await see()).views[1]).toEqual({
    subjectDid: did,
    coarseSeen: 'COARSE_SEEN_ONLINE',
    visible: true,
  });
  await ask('/v1/blocks/put', { entry: { ownerDid: did, blockedDid: ann.did } });
  expect((await see()).views[1]?.visible).toBe(false);
});
