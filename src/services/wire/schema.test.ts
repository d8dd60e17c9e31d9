import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { GroupBundle, PreKeyBundle } from './gen/common-v1-crypto';
import * as common from './gen/common-v1-message';
import * as signal from './gen/signal-v1-meeting';
import { MSG_TYPE } from './message-types';
import { encodeMessage } from './relay-codec';

const { Message, MessageType } = common;

interface Codec<T> {
  encode(message: T): { finish(): Uint8Array };
  decode(bytes: Uint8Array): T;
  fromPartial(fields: object): T;
}

const row = <T>(codec: Codec<T>, fields: object, hex: string) => ({
  hex,
  encode: () => bytesToHex(codec.encode(codec.fromPartial(fields)).finish()),
  again: () => bytesToHex(codec.encode(codec.decode(hexToBytes(hex))).finish()),
});

const MEETING = 'AAECAwQFBgcICQoLDA0ODw';

test.each([
  row(common.AccountSyncNotice, { scopes: [1, 5] }, '0a020105'),
  row(common.AccountSyncNotice, {}, '0a00'),
  row(signal.ClientFrame, { ping: {} }, '3200'),
  row(signal.Pong, { serverTimeMs: 150n }, '109601'),
  row(signal.Signal, { type: -1 }, '10ffffffffffffffffff01'),
  row(signal.Signal, { type: 99 }, '1063'),
  row(signal.Join, { createId: new Uint8Array(2), grant: {} }, '3a0200005200'),
  row(GroupBundle, { keyEpoch: 2n ** 64n - 1n }, '10ffffffffffffffffff01'),
  row(
    signal.CallTerminal,
    { meetingId: MEETING, stateVersion: 0n, result: 1 },
    `0a16${bytesToHex(new TextEncoder().encode(MEETING))}2001`,
  ),
])('$hex goes out and comes in', ({ hex, encode, again }) => {
  expect(encode()).toBe(hex);
  expect(again()).toBe(hex);
});

test('reads what older and newer peers write', () => {
  expect(common.AccountSyncNotice.decode(hexToBytes('08040805')).scopes).toEqual([4, 5]);
  const afterZeroKey = Message.decode(hexToBytes('0a0107000a0108'));
  expect(afterZeroKey.messageContent).toEqual(Uint8Array.of(7));
  expect(common.MessageId.decode(hexToBytes('120105')).senderSeq).toBe(0n);
  const twoKeys = PreKeyBundle.decode(hexToBytes('22041202010222020807'));
  expect(twoKeys.signedPrekey).toMatchObject({ id: 7, pub: new Uint8Array() });
});

test.each([
  [() => Message.encode(Message.fromPartial({ timestamp: 2n ** 63n })), 'timestamp of type int64'],
  [() => GroupBundle.encode(GroupBundle.fromPartial({ keyEpoch: -1n })), 'keyEpoch of type uint64'],
])('refuses numbers out of range', (encode, field) => {
  expect(encode).toThrow(`value provided for field message.${field} too large`);
});

test('the JSON form has names, decimal texts and no defaults', () => {
  const hello = Message.fromPartial({ timestamp: 5n, messageType: MessageType.MESSAGE_TYPE_HELLO });
  expect(Message.toJSON(hello)).toEqual({ timestamp: '5', messageType: 'MESSAGE_TYPE_HELLO' });
  const unnamed: number = MSG_TYPE.GROUP_KEY_REQ;
  expect(common.messageTypeToJSON(unnamed)).toBe('UNRECOGNIZED');

  vi.stubGlobal('Buffer', undefined); // Browsers have no `Buffer`.
  const snakeCase = { message_type: 31, message_id: { sender_seq: '7' }, sender: '-_8' };
  const message = Message.fromJSON(snakeCase);
  vi.unstubAllGlobals();
  expect(message).toMatchObject({
    messageType: MessageType.MESSAGE_TYPE_ACCOUNT_SYNC,
    messageId: { senderSeq: 7n },
    sender: Uint8Array.of(251, 255),
  });
  const invitees = { inviteeDids: 'a', invitee_dids: ['b'] };
  expect(signal.StartInvite.fromJSON(invitees).inviteeDids).toEqual(['b']);
  expect([16, '5', 'X'].map(common.messageTypeFromJSON)).toEqual([-1, -1, -1]);
});

test('the relay codec keeps to the schema', () => {
  const encoded = encodeMessage({
    ...{ messageContent: Uint8Array.of(1), sender: Uint8Array.of(2), receiver: Uint8Array.of(3) },
    timestamp: 4,
    messageId: { senderDeviceId: Uint8Array.of(5), senderSeq: 6 },
    hlc: { physicalTime: 7, logicalCounter: 8 },
    messageType: MSG_TYPE.EDIT,
    ackMarks: [{ senderDeviceId: Uint8Array.of(9), watermarkSeq: 10 }],
    meetingGroupId: Uint8Array.of(11),
  });
  const message = Message.decode(encoded);
  expect(message).toMatchObject({ timestamp: 4n, messageType: MessageType.MESSAGE_TYPE_EDIT });
  expect(Message.encode(message).finish()).toEqual(encoded);

  const names: Record<string, unknown> = { ...MessageType };
  for (const [name, type] of Object.entries(MSG_TYPE)) {
    expect([type, undefined]).toContain(names[`MESSAGE_TYPE_${name}`]);
  }
});
