/**
 * Gives every decoder valid messages with random damage. A decoder must either return a result or
 * throw an error that its row allows. It must not hang, or use more memory than the input
 * justifies.
 *
 * To add a decoder, add a row to `decoders`, or to `sealedDecoders` if it needs keys. The damage
 * depends only on the number of the round, so a failure can be repeated.
 */

import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { hasCode } from '@/lib/errors';
import {
  frameContactCard,
  frameInviteCard,
  parseContactCard,
  parseInviteCard,
} from '@/services/chat/codecs/cards';
import {
  frameAlbum,
  frameMedia,
  mediaFrameItems,
  mediaFrameReady,
  parseMedia,
} from '@/services/chat/codecs/media-frame';
import { mediaItemKey } from '@/services/chat/codecs/media-items';
import { frameMention, parseMention } from '@/services/chat/codecs/mentions';
import {
  decodeGroupReceipt,
  decodeReceipt,
  decodeText,
  encodeReceipt,
} from '@/services/chat/codecs/payloads';
import { frameReply, parseReply } from '@/services/chat/codecs/reply';
import { searchableText } from '@/services/chat/codecs/searchable-text';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { utf8Decode } from '@/services/crypto/utf8';
import {
  decodeAnnouncePlain,
  encodeAnnouncePlain,
  packAnnounceEnc,
  unpackAnnounceEnc,
} from '@/services/groups/announcements/announcement-envelope';
import {
  decodeKeyDistFrame,
  decodeKeyReqFrame,
  encodeKeyDistFrame,
} from '@/services/groups/keys/group-key-frames';
import {
  decodePrivacyReadPayload,
  encodePrivacyReadPayload,
} from '@/services/groups/wire/privacy-read-payload';
import { decodeAccountSyncScopes, encodeBlockSyncNotice } from '@/services/relay/account-sync';
import { decodeCallSignal, encodeCallSignal } from '@/services/relay/call-signal';
import { decodeEnvelope, encodeEnvelope } from '@/services/relay/content-envelope';
import { drHeaderForDevice, orderWrapsForDevice } from '@/services/relay/wire-bundle';
import { changeJson, type Decoder, damageOf, nest, refusesSomehow } from './damage-fixture';
import { CallTerminal, ServerFrame } from './gen/signal-v1-meeting';
import { msgRefParts } from './message-ref';
import * as codec from './relay-codec';
import { sealedDecoders } from './sealed-decoders-fixture';

const ROUNDS = 300;

const id = new Uint8Array(16).fill(7);
const key = new Uint8Array(32).fill(8);
const hlc = { physicalTime: 1_700_000_000_000, logicalCounter: 1 };
const messageId = { senderDeviceId: id, senderSeq: 300, groupId: key };
const grant = { signerPub: key, did: id, sigAcctIk: key };
const bundle: codec.Bundle = {
  senderId: id,
  body: key,
  wraps: [{ tag: id, wrap: new Uint8Array(88), hello: { ik: key, spk: key, opk: key } }],
  sigSigner: key,
  grant,
  bodyNonce: id,
};
const privacyMessage = { groupId: id, groupAddr: key, signPub: key, keyEpoch: 1, nonce: id, hlc };
const message: codec.Message = {
  messageContent: codec.encodeBundle(bundle),
  sender: id,
  receiver: id,
  timestamp: hlc.physicalTime,
  messageId,
  hlc,
  messageType: 1,
  ackMarks: [{ senderDeviceId: id, watermarkSeq: 5 }],
};
const ref = { ck: `${'k'.repeat(43)}=`, nonce: 'n'.repeat(32), sha256: 'a'.repeat(64), size: 5 };
const picture = { ref, mime: 'image/jpeg', thumbnail: ref, w: 3, h: 4 };
const fileChunks = { version: 2 as const, size: 5, chunkSize: 8 * 1024 * 1024, refs: [ref] };
const device = { did: 'did:zq:1', deviceId: id };
const meetingId = 'AAECAwQFBgcICQoLDA0ODw';
const terminal = CallTerminal.fromPartial({ meetingId, endedAtMs: 7n, answeredBy: device });
const HANGUP = 25;

const refusesFormat = (error: unknown) => hasCode(error, 'ERR_WIRE_FORMAT');

const decoders: Decoder[] = [
  {
    name: 'relay messages',
    read: codec.decodeMessage,
    good: [codec.encodeMessage(message)],
    refuses: refusesFormat,
  },
  {
    name: 'bundles',
    read(input) {
      const received = codec.decodeBundle(input);
      const header = drHeaderForDevice(received, bytesToHex(id));
      return [header, orderWrapsForDevice(received.wraps, bytesToHex(id))];
    },
    good: [codec.encodeBundle(bundle)],
    refuses: refusesFormat,
  },
  {
    name: 'group bundles',
    read: codec.decodeGroupBundle,
    good: [
      codec.encodeGroupBundle({
        ...{ groupId: id, keyEpoch: 300, nonce: id, ciphertext: key, sigEnvelope: key, grant },
      }),
    ],
    refuses: refusesFormat,
  },
  {
    name: 'messages of private groups',
    read: codec.decodePrivacyGroupMessage,
    good: [codec.encodePrivacyGroupMessage({ ...privacyMessage, ciphertext: key, anonSig: key })],
    refuses: refusesFormat,
  },
  {
    name: 'key updates',
    read: codec.decodeKeyUpdate,
    good: [
      codec.encodeKeyUpdate({
        ...{ groupId: id, keyEpoch: 1, entries: [{ boxPub: key, wrap: key }], sigOwner: key },
      }),
    ],
    refuses: refusesFormat,
  },
  {
    name: 'group keys',
    read: (input) => [decodeKeyReqFrame(input), decodeKeyDistFrame(input)],
    good: [
      encodeKeyDistFrame({
        ...{ groupId: bytesToHex(id), keyEpoch: 1, key, announcement: { epoch: 0, key } },
      }),
    ],
    refuses: refusesFormat,
  },
  {
    name: 'announcements',
    read: (input) => [unpackAnnounceEnc(input), decodeAnnouncePlain(input)],
    good: [
      packAnnounceEnc(4, new Uint8Array(24), key),
      encodeAnnouncePlain({ text: 'Hello', by: '', at: 1 }),
    ],
  },
  {
    name: 'read receipts of private groups',
    read: (ciphertext) =>
      decodePrivacyReadPayload(bytesToHex(id), { ciphertext, nonce: id, keyEpoch: 1 }),
    good: [
      encodePrivacyReadPayload(
        bytesToHex(id),
        [{ signPubHex: bytesToHex(key), seq: 300 }],
        { key, epoch: 1, references: [bytesToHex(key)] },
        new Uint8Array(24),
      ).ciphertext,
    ],
  },
  {
    name: 'message references',
    read: (input) => [msgRefParts(bytesToHex(input)), msgRefParts(utf8Decode(input))],
    good: [codec.encMessageId(messageId), utf8ToBytes(bytesToHex(codec.encMessageId(messageId)))],
  },
  {
    name: 'receipts',
    read: (input) => [decodeReceipt(input), decodeGroupReceipt(input), decodeText(input)],
    good: [encodeReceipt([{ deviceId: id, seq: 300 }], new Map([[bytesToHex(id), [[2, 3]]]]))],
  },
  {
    name: 'reactions and edits',
    read: decodeEnvelope,
    good: [
      encodeEnvelope({
        msgType: 10,
        anchorMsgId: messageId,
        reaction: { targetMsgId: id, reactorDid: id, emoji: '👋🏽', op: 2, hlc },
        media: { ck: key, nonce: id, sha256: 'ab', size: 3, mediaType: 1 },
        linkPreview: { url: 'https://a.example', title: 'A' },
      }),
    ],
    refuses: refusesFormat,
  },
  {
    name: 'call signals',
    read: (input) => decodeCallSignal(HANGUP, input),
    good: [
      encodeCallSignal({ meetingId, ts: 7, durationMs: 9, reason: 'busy', instanceId: id }),
      CallTerminal.encode(terminal).finish(),
    ],
  },
  {
    name: 'notices of the own devices',
    read: decodeAccountSyncScopes,
    good: [encodeBlockSyncNotice()],
    refuses: refusesSomehow,
  },
  {
    name: 'frames of the meeting channel',
    read: (input) => ServerFrame.decode(input),
    good: [
      ServerFrame.encode(
        ServerFrame.fromPartial({
          state: { snapshot: { meetingId, creator: device, mediaMembers: [{ device }] } },
        }),
      ).finish(),
    ],
    refuses: refusesSomehow,
  },
  {
    name: 'media frames',
    read(input) {
      const frame = parseMedia(utf8Decode(input));
      return frame && [mediaFrameReady(frame), mediaFrameItems(frame).map(mediaItemKey)];
    },
    good: [
      frameAlbum('image', [picture, picture], 'Trip'),
      frameMedia({ mediaType: 'file', mime: 'text/css', name: 'a.css', fileChunks }),
    ].map(utf8ToBytes),
    change: changeJson,
  },
  {
    name: 'cards, replies and mentions',
    read(input) {
      const body = utf8Decode(input);
      const parsers = [parseContactCard, parseInviteCard, parseReply, parseMention];
      return [searchableText(body), ...parsers.map((parse) => parse(body))];
    },
    good: [
      frameContactCard({ did: canonicalDid('a'.repeat(32)), name: 'Ann' }),
      frameInviteCard({
        gid: 'a'.repeat(32),
        ver: 1,
        name: 'Hikers',
        count: 2,
        link: 'https://a',
        expiry: 3,
      }),
      frameReply('yes', { id: rowId('m1'), sender: 'Ann', digest: 'Hello' }),
      frameMention('@Ann', [{ did: 'did:zq:1', start: 0, end: 4 }]),
    ].map(utf8ToBytes),
    change: changeJson,
  },
  ...sealedDecoders,
];

test.each(decoders)('$name', ({ read, good, refuses = () => false, change = nest }) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  for (const input of good) expect(weight(read(input))).toBeGreaterThan(1);

  for (let round = 0; round < ROUNDS; round += 1) {
    const original = good[round % good.length] ?? new Uint8Array();
    const { input, name } = damageOf(round, original, change);
    let size = 0;
    try {
      size = weight(read(input));
    } catch (error) {
      if (!refuses(error)) throw new Error(`round ${round}, ${name}`, { cause: error });
    }
    expect(size, `round ${round}, ${name}`).toBeLessThan(300 + 20 * input.length);
  }
});

/** A rough measure of the memory that a value needs. */
function weight(value: unknown): number {
  if (value instanceof Uint8Array || typeof value === 'string') return 1 + value.length;
  if (value instanceof Map) return weight([...value]);
  if (typeof value !== 'object' || value === null) return 1;
  return Object.values(value).reduce((sum: number, member) => sum + weight(member), 1);
}
