import { bytesToHex } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { hasCode } from '@/lib/errors';
import { verifyPayloadSig, verifyProxySignature } from '@/services/crypto';
import type { PendingReason } from '@/services/relay/inbound/protocol-policy';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { wireBundleToSdk } from '@/services/relay/wire-bundle';
import { DEVICE_FORGED, DEVICE_UNKNOWN, handshakeFor } from './decrypt-envelope';
import { claimBody } from './known-bodies';
import {
  HANDSHAKE_SPENT,
  type OpeningKeys,
  type SenderDevice,
  StorageWait,
} from './session-choice';

/** Why a message couldn't be decrypted. The reason decides whether it is tried again. */
export function failureReason(
  error: unknown,
  envelope: RelayEnvelope,
  keys: OpeningKeys,
  { session, highestSeq }: SenderDevice,
): PendingReason {
  if (error instanceof StorageWait) return 'storage';
  if (!isFromSender(envelope, keys)) return isOfOnePiece(envelope) ? 'unproven' : 'forged';
  if (hasCode(error, DEVICE_UNKNOWN)) return keys.isOwn ? 'no-ik' : 'unlisted';
  const isFirst = claimBody(envelope, true);
  if (hasCode(error, DEVICE_FORGED)) return 'forged';
  if (hasCode(error, HANDSHAKE_SPENT)) return 'repeat';
  // `mayBeRepeat` only tells that the message's time isn't new, and the time may come from a clock
  // that was set back. So its number must not be new either.
  if (envelope.mayBeRepeat && envelope.seq <= (highestSeq ?? -1)) return 'repeat';
  if (!isFirst) return 'forged';
  if (namesLostPrekey(envelope, keys)) return 'opk-gone';
  return session ? 'crypto' : 'no-session';
}

/** Whether the message was signed by a device that the sender's account key has certified. */
function isFromSender({ bundle }: RelayEnvelope, { peerAccountIkPub }: OpeningKeys): boolean {
  if (!bundle.grant) return false;
  const { grant, body, sigSigner } = wireBundleToSdk(bundle);
  return verifyProxySignature({ grant, payload: body, sigSigner }, peerAccountIkPub);
}

/**
 * Whether the message's signature fits its certificate. If so, it was only rejected because the
 * certificate doesn't fit the sender's account key.
 */
function isOfOnePiece({ bundle, sender }: RelayEnvelope): boolean {
  const { grant, body, sigSigner } = bundle;
  return (
    grant !== undefined &&
    equals(grant.did, sender) &&
    verifyPayloadSig(bytesToHex(grant.signerPub), body, sigSigner)
  );
}

function namesLostPrekey(
  envelope: RelayEnvelope,
  { selfDevKeys: { deviceId, opks } }: OpeningKeys,
): boolean {
  const opkPub = handshakeFor(envelope, deviceId)?.opkPub;
  return Boolean(opkPub) && !opks.some(({ publicKey }) => bytesToHex(publicKey) === opkPub);
}
