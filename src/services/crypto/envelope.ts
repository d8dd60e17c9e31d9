import { utf8ToBytes } from '@noble/hashes/utils.js';
import { type Grant, signPayload, verifyGrant, verifyPayloadSig } from './account-keys';
import { CryptoError } from './errors';
import { aeadDecrypt, aeadEncrypt, type KeyPair, randomBytes } from './primitives';
import {
  type RatchetMessage,
  type RatchetSession,
  ratchetDecrypt,
  ratchetEncrypt,
} from './ratchet';

const CONTENT_KEY_LENGTH = 32;
const NONCE_LENGTH = 24;

/** A message for several devices: the body encrypted once, and its key for each device. */
export interface SealedEnvelope {
  senderId: string;
  body: Uint8Array;
  bodyNonce: Uint8Array;
  wraps: RatchetMessage[];
  /** The signature of the sender's device for the body. */
  sigSigner: Uint8Array;
  grant: Grant;
}

export function sealEnvelope(
  plaintext: Uint8Array,
  sessions: RatchetSession[],
  signer: KeyPair,
  grant: Grant,
  bodyNonce = randomBytes(NONCE_LENGTH),
): SealedEnvelope {
  if (sessions.length === 0) {
    throw new CryptoError('INVALID_INPUT', '数字信封至少需要一台目标设备。');
  }
  const contentKey = randomBytes(CONTENT_KEY_LENGTH);
  const body = aeadEncrypt(contentKey, bodyNonce, plaintext, bodyContext(grant.did));
  // Signs before any session is changed, because an invalid signing key throws here.
  const sigSigner = signPayload(signer, body);
  return {
    senderId: grant.did,
    body,
    bodyNonce,
    wraps: sessions.map((session) => ratchetEncrypt(session, contentKey)),
    sigSigner,
    grant,
  };
}

/**
 * Decrypts a message. Even if this fails, `session` may have changed: that happens as soon as the
 * message's key can be decrypted.
 */
export function openEnvelope(
  envelope: SealedEnvelope,
  session: RatchetSession,
  senderAccountIkPub: string,
  maxSkip?: number,
): Uint8Array {
  if (!verifyGrant(envelope.grant, senderAccountIkPub)) {
    throw new CryptoError('INVALID_INPUT', 'Grant 未链回该 account-IK。');
  }
  if (!verifyPayloadSig(envelope.grant.signerPub, envelope.body, envelope.sigSigner)) {
    throw new CryptoError('INVALID_INPUT', '发送方 sig_signer 校验失败。');
  }

  for (const wrap of envelope.wraps) {
    const contentKey = openWrap(wrap, session, maxSkip);
    const plaintext = contentKey && openBody(envelope, contentKey);
    if (plaintext) return plaintext;
  }
  throw new CryptoError('INVALID_INPUT', '本设备在该 bundle 中无可解的 wrap。');
}

/**
 * Decrypts the key of the message's body. Returns null if that fails, for example because the key
 * was encrypted for another device. The session is then unchanged.
 */
function openWrap(
  { header, ct }: RatchetMessage,
  session: RatchetSession,
  maxSkip?: number,
): Uint8Array | null {
  const trial = { ...session, skipped: new Map(session.skipped) };
  try {
    const contentKey = ratchetDecrypt(trial, header, ct, maxSkip);
    Object.assign(session, trial);
    return contentKey;
  } catch {
    return null;
  }
}

/**
 * Decrypts the message's body. Returns null if somebody has changed the nonce or the sender, which
 * the signature doesn't cover.
 */
function openBody(
  { senderId, body, bodyNonce }: SealedEnvelope,
  contentKey: Uint8Array,
): Uint8Array | null {
  try {
    return aeadDecrypt(contentKey, bodyNonce, body, bodyContext(senderId));
  } catch {
    return null;
  }
}

const bodyContext = (did: string): Uint8Array => utf8ToBytes(`envelope:v1:${did}`);
