import { bytesToHex } from '@noble/hashes/utils.js';
import { canonicalDid } from '@/lib/did';
import { generateAccountIk, generateSignerKey, signGrant } from '@/services/crypto';
import type { GroupSigner } from '@/services/groups/requests/group-types';
import type { StoredMessage } from '@/services/store/stored-messages';
import { Message as StoreMessage } from '@/services/wire/gen/common-v1-message';
import { decodeMessage, encodeMessage, type Message } from '@/services/wire/relay-codec';
import { type SendStamp, wireToGroupMessage } from './group-wire-message';

export const GROUP = '00112233445566778899aabbccddeeff';

export const stampOf = (seq: number): SendStamp => ({
  seq,
  hlc: { l: 1_700_000_000_000 + seq, c: 2 },
  timestamp: 1_700_000_000_000,
});

/** A device that may send for an identity, and that identity's public account key. */
export function aSigner(digits: string): { signer: GroupSigner; accountKey: string } {
  const did = canonicalDid(digits.repeat(16));
  const accountIk = generateAccountIk();
  const { secretKey, publicKey } = generateSignerKey();
  const signerPub = bytesToHex(publicKey);
  const signer = {
    did,
    deviceIdHex: digits.repeat(16),
    signerSk: bytesToHex(secretKey),
    signerPub,
    grant: signGrant(accountIk, signerPub, did),
  };
  return { signer, accountKey: bytesToHex(accountIk.publicKey) };
}

/** A topic of the relay, with all messages that were published there. */
export function aTopic() {
  const payloads: Uint8Array[] = [];
  const messages = () => payloads.map(decodeMessage);
  return {
    messages,
    transport: {
      publish: async (_topic: string, payload: Uint8Array) => void payloads.push(payload),
    },
    last: (): Message => decodeMessage(payloads.at(-1) ?? new Uint8Array()),
  };
}

/** The message as it comes back from the store, which drops some fields. */
export const stored = (message: Message): Message =>
  wireToGroupMessage(
    StoreMessage.toJSON(StoreMessage.decode(encodeMessage(message))) as StoredMessage,
  );

type Forgery = [name: string, forge: (message: Message) => Message];

/** Changes that a listener without any key could make to a message. */
export const forgeries: [Forgery, ...Forgery[]] = [
  [
    'another number',
    (message) => ({
      ...message,
      messageId: { senderDeviceId: new Uint8Array(), ...message.messageId, senderSeq: 99 },
    }),
  ],
  ['another type', (message) => ({ ...message, messageType: message.messageType === 15 ? 0 : 15 })],
  ['a later time', (message) => ({ ...message, hlc: { physicalTime: 2e12, logicalCounter: 0 } })],
];
