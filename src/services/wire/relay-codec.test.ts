import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { messageRefHex, msgRefParts, senderDeviceHexFromRef } from './message-ref';
import * as codec from './relay-codec';
import { Reader, Writer } from './wire-io';

const bytes = (...values: number[]) => Uint8Array.from(values);
const none = bytes();
const empty: codec.Message = { messageContent: none, sender: none, receiver: none, timestamp: 0 };

test.each<[string, Partial<codec.Message>, string]>([
  ['nothing', {}, ''],
  ['defaults', { messageType: 0, mentionAll: false, ackMarks: [], messageHash: none }, ''],
  ['an empty record', { messageId: { senderDeviceId: none, senderSeq: 0 } }, '2a00'],
  ['a flag', { mentionAll: true }, '900101'],
  ['a time of more than 32 bits', { timestamp: 1_700_000_000_000 }, '2080d095ffbc31'],
  ['a time before 1970', { timestamp: -2 }, '20feffffffffffffffff01'],
])('writes %s as peers do, and reads it back', (_, fields, hex) => {
  const message = { ...empty, ...fields };
  expect(bytesToHex(codec.encodeMessage(message))).toBe(hex);
  expect(codec.encodeMessage(codec.decodeMessage(hexToBytes(hex)))).toEqual(hexToBytes(hex));
});

test('a full message survives, but for the field that only stores read', () => {
  const id = { senderDeviceId: bytes(1), senderSeq: 2, groupId: bytes(3) };
  const message: codec.Message = {
    messageContent: bytes(1, 2),
    sender: bytes(3),
    receiver: bytes(4),
    timestamp: 5,
    messageId: id,
    hlc: { physicalTime: Number.MAX_SAFE_INTEGER, logicalCounter: 7 },
    anchorMsgId: id,
    messageHash: bytes(8),
    signature: bytes(9),
    serverTimestamp: 10,
    messageStored: true,
    serverSignature: bytes(12),
    messageType: 13,
    helloParams: { ik: bytes(14), spk: bytes(15) },
    ackMarks: [
      { senderDeviceId: bytes(16), watermarkSeq: 17 },
      { senderDeviceId: bytes(15), watermarkSeq: 0 },
    ],
    ackDevice: bytes(18),
    anchorHlc: { physicalTime: 0, logicalCounter: 0 },
    mentionAll: true,
  };
  const encoded = codec.encodeMessage({ ...message, meetingGroupId: bytes(19) });
  expect(bytesToHex(encoded)).toMatch(/9a010113$/);
  expect(codec.decodeMessage(encoded)).toEqual(message);
});

test('contents survive', () => {
  const grant = { signerPub: bytes(1), did: bytes(2), sigAcctIk: bytes(3) };
  const bundle: codec.Bundle = {
    senderId: bytes(1),
    body: bytes(2),
    wraps: [
      { tag: bytes(3), wrap: bytes(4), hello: {} },
      { wrap: bytes(5), hello: { ik: bytes(6), spk: bytes(7), opk: bytes(8) } },
    ],
    sigSigner: bytes(9),
    grant,
    bodyNonce: bytes(10),
  };
  expect(codec.decodeBundle(codec.encodeBundle(bundle))).toEqual(bundle);

  const group = { groupId: bytes(1), keyEpoch: 2, nonce: bytes(3), ciphertext: bytes(4) };
  const groupBundle = { ...group, sigEnvelope: bytes(5), grant };
  expect(codec.decodeGroupBundle(codec.encodeGroupBundle(groupBundle))).toEqual(groupBundle);

  const keyRequest: codec.PrivacyGroupMessage = {
    ...{ groupId: bytes(1), groupAddr: bytes(2), signPub: bytes(3), keyEpoch: 0 },
    ...{ nonce: bytes(5), ciphertext: none, anonSig: bytes(7) },
    hlc: { physicalTime: 8, logicalCounter: 0 },
  };
  const privacy = codec.encodePrivacyGroupMessage(keyRequest);
  expect(bytesToHex(privacy)).toBe('0a01011201021a01032a01053a01074a020808');
  expect(codec.decodePrivacyGroupMessage(privacy)).toEqual(keyRequest);

  const entries = [{ boxPub: bytes(1), wrap: bytes(2) }];
  const update = { groupId: bytes(1), keyEpoch: 2, entries, sigOwner: bytes(4) };
  expect(codec.decodeKeyUpdate(codec.encodeKeyUpdate(update))).toEqual(update);
});

test('unknown fields are skipped, and the last of two counts', () => {
  const unknown = new Writer()
    .bytes(2, bytes(7))
    .varint(99, 2 ** 40)
    .finish();
  const fixed = hexToBytes(`a106${'00'.repeat(8)}a506${'00'.repeat(4)}`);
  const signers = new Writer().bytes(1, bytes(1)).bytes(1, bytes(2)).finish();
  const grant = Uint8Array.from([...unknown, ...fixed, ...signers]);
  expect(codec.decodeBundle(new Writer().bytes(5, grant).finish()).grant).toEqual({
    signerPub: bytes(2),
    did: none,
    sigAcctIk: none,
  });
});

const DEVICE = '000102030405060708090a0b0c0d0e0f';
const GROUP = 'ab'.repeat(32);

test.each<[number, string | undefined, string]>([
  [1, undefined, `0a10${DEVICE}1001`],
  [0, undefined, `0a10${DEVICE}`],
  [300, GROUP, `0a10${DEVICE}10ac021a20${GROUP}`],
])('a reference names number %i and group %s', (senderSeq, group, ref) => {
  const groupId = group === undefined ? undefined : hexToBytes(group);
  expect(messageRefHex({ senderDeviceId: hexToBytes(DEVICE), senderSeq, groupId })).toBe(ref);
  const parts = { senderDeviceHex: DEVICE, groupAddrHex: group ?? null };
  expect(msgRefParts(ref.toUpperCase())).toEqual(parts);
  expect(senderDeviceHexFromRef(ref)).toBe(DEVICE);
});

test.each([undefined, '', '0a1', '0a1z', `0a10${DEVICE.slice(0, 8)}`])(
  '%j is no reference',
  (ref) => {
    expect(msgRefParts(ref)).toBeNull();
    expect(senderDeviceHexFromRef(ref)).toBeNull();
  },
);

test('a reference without a device names nobody', () => {
  expect(msgRefParts('1001')).toEqual({ senderDeviceHex: null, groupAddrHex: null });
});

test('the reader knows where it is, and reads flags of any size', () => {
  const reader = new Reader(hexToBytes('808080808080808080010102'));
  expect(reader.bool()).toBe(true);
  expect(reader.position).toBe(10);
  expect([reader.uint(), reader.eof, reader.uint(), reader.eof]).toEqual([1, false, 2, true]);
});
