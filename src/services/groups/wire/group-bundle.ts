import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { bodyOf, type Did } from '@/lib/did';
import { primitives } from '@/platform/primitives';
import { signPayload, verifyGrant, verifyPayloadSig } from '@/services/crypto';
import { openGroupText, sealGroupText } from '@/services/crypto/social-crypto';
import { utf8Decode } from '@/services/crypto/utf8';
import type { GroupSigner } from '@/services/groups/requests/group-types';
import { u64BE } from '@/services/store/bytes';
import { grantToWire } from '@/services/wire/grant-to-wire';
import type { GroupBundle } from '@/services/wire/relay-codec';
import { type GroupHead, groupNonceOf } from './group-head';

// The signature of a message to a normal group covers these fields, one after the other:
//
//    19 bytes  "quenda:group-msg:v1"
//    16 bytes  group id
//     8 bytes  epoch of the group key
//    16 bytes  sender
//    16 bytes  sending device
//     8 bytes  the device's number of the message
//    24 bytes  nonce, which contains a digest of the fields in `GroupHead`
//    32 bytes  SHA-256 of the ciphertext
const TAG = utf8ToBytes('quenda:group-msg:v1');
const GROUP_ID_LENGTH = 16;
const NONCE_LENGTH = 24;

/** The sender that the message's head names. It isn't verified yet. */
export interface GroupSender {
  did: Did;
  deviceIdHex: string;
  seq: number;
}

type Unsigned = Pick<GroupBundle, 'groupId' | 'keyEpoch' | 'nonce' | 'ciphertext'>;

export function buildGroupBundle(
  signer: GroupSigner,
  groupId: string,
  keyEpoch: number,
  head: GroupHead,
  groupKey: Uint8Array,
  body: string | Uint8Array,
): GroupBundle {
  const plaintext = typeof body === 'string' ? utf8ToBytes(body) : body;
  const sealed = sealGroupText(groupKey, plaintext, groupId, keyEpoch, groupNonceOf(head));
  return signed(signer, head, { groupId: hexToBytes(groupId), keyEpoch, ...sealed });
}

/** A receipt has no text. `head` says which messages it acknowledges. */
export const buildGroupReceiptBundle = (
  signer: GroupSigner,
  groupId: string,
  keyEpoch: number,
  head: GroupHead,
): GroupBundle =>
  signed(signer, head, {
    groupId: hexToBytes(groupId),
    keyEpoch,
    nonce: groupNonceOf(head),
    ciphertext: new Uint8Array(),
  });

/**
 * Whether one of the sender's devices, authorised by the account key, has signed the group message.
 */
export function verifyGroupBundleSig(
  bundle: GroupBundle,
  sender: GroupSender,
  accountKey: string,
): boolean {
  const { groupId, nonce, sigEnvelope, grant } = bundle;
  // With other lengths, the same signed bytes could stand for other fields.
  const isWhole = groupId.length === GROUP_ID_LENGTH && nonce.length === NONCE_LENGTH;
  if (!grant?.signerPub.length || !sigEnvelope.length || !isWhole) return false;

  const signerPub = bytesToHex(grant.signerPub);
  const { did } = sender;
  return (
    equals(grant.did, hexToBytes(bodyOf(did))) &&
    verifyGrant({ signerPub, did, sigAcctIK: bytesToHex(grant.sigAcctIk) }, accountKey) &&
    verifyPayloadSig(signerPub, signedBytes(bundle, sender), sigEnvelope)
  );
}

export function openGroupBundleRaw(
  bundle: GroupBundle,
  groupKey: Uint8Array,
  sender: GroupSender,
  accountKey: string,
): Uint8Array {
  if (!verifyGroupBundleSig(bundle, sender, accountKey)) throw new Error('群消息鉴权无效');
  const { groupId, keyEpoch, nonce, ciphertext } = bundle;
  return openGroupText(groupKey, nonce, ciphertext, bytesToHex(groupId), keyEpoch);
}

export const openGroupBundle = (...opening: Parameters<typeof openGroupBundleRaw>): string =>
  utf8Decode(openGroupBundleRaw(...opening));

function signed(signer: GroupSigner, head: GroupHead, bundle: Unsigned): GroupBundle {
  const { did, deviceIdHex, signerSk, signerPub, grant } = signer;
  const keyPair = { secretKey: hexToBytes(signerSk), publicKey: hexToBytes(signerPub) };
  const sender = { did, deviceIdHex, seq: head.messageId?.senderSeq ?? 0 };
  return {
    ...bundle,
    sigEnvelope: signPayload(keyPair, signedBytes(bundle, sender)),
    grant: grantToWire(grant),
  };
}

const signedBytes = (
  { groupId, keyEpoch, nonce, ciphertext }: Unsigned,
  { did, deviceIdHex, seq }: GroupSender,
): Uint8Array =>
  concatBytes(
    ...[TAG, groupId, u64BE(keyEpoch), hexToBytes(bodyOf(did)), hexToBytes(deviceIdHex)],
    ...[u64BE(seq), nonce, primitives.sha256(ciphertext)],
  );
