import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { MAX_SKIP } from './constants';
import { CryptoError } from './errors';
import {
  aeadDecrypt,
  aeadEncrypt,
  deriveKey,
  type KeyPair,
  x25519KeyPair,
  x25519SharedSecret,
} from './primitives';

const KEY_LENGTH = 32;
const NONCE_LENGTH = 24;
const ROOT_INFO = utf8ToBytes('dr:rk:v1');
const MESSAGE_INFO = utf8ToBytes('dr:msg:v1');
const MESSAGE_KEY_INPUT = Uint8Array.of(1);
const NEXT_CHAIN_KEY_INPUT = Uint8Array.of(2);

/**
 * The session of one device with another. The functions change the session object, but replace keys
 * instead of writing into their bytes.
 */
export interface RatchetSession {
  /**
   * The ratchet keys of this device (`dhs`) and of the peer (`dhr`, in hexadecimal). The peer's is
   * null until it is known.
   */
  dhs: KeyPair;
  dhr: string | null;
  rk: Uint8Array;
  /**
   * The chain keys, from which the keys of the next sent (`cks`) and received (`ckr`) message are
   * derived.
   */
  cks: Uint8Array | null;
  ckr: Uint8Array | null;
  /**
   * The number of the next message to send (`ns`) and to receive (`nr`). Both restart at 0 when the
   * peer sends a new ratchet key. `pn` is the value that `ns` had before.
   */
  ns: number;
  nr: number;
  pn: number;
  /** Keys of messages that haven't arrived yet, by ratchet key and message number. */
  skipped: Map<string, Uint8Array>;
  /**
   * The highest sequence number of a decrypted message. The ratchet doesn't use it, but it has to
   * be saved together with the keys.
   */
  highestSeq?: number;
}

export interface RatchetHeader {
  dhPub: string;
  pn: number;
  n: number;
}

export interface RatchetMessage {
  header: RatchetHeader;
  ct: Uint8Array;
}

type RatchetStart =
  | { role: 'initiator'; sk: Uint8Array; peerDhPub: Uint8Array }
  | { role: 'responder'; sk: Uint8Array; selfDh: KeyPair };

export function initRatchet(start: RatchetStart): RatchetSession {
  const counters = { ns: 0, nr: 0, pn: 0, skipped: new Map<string, Uint8Array>() };
  if (start.role !== 'initiator') {
    return { dhs: start.selfDh, dhr: null, rk: start.sk, cks: null, ckr: null, ...counters };
  }
  const dhs = x25519KeyPair();
  const [rk, cks] = rootStep(start.sk, dhs, start.peerDhPub);
  return { dhs, dhr: bytesToHex(start.peerDhPub), rk, cks, ckr: null, ...counters };
}

export function ratchetEncrypt(session: RatchetSession, plaintext: Uint8Array): RatchetMessage {
  if (!session.cks) {
    throw new CryptoError('INVALID_INPUT', '发送链未建立：响应方需先收到对端首条消息。');
  }
  const [messageKey, cks] = chainStep(session.cks);
  const header = { dhPub: bytesToHex(session.dhs.publicKey), pn: session.pn, n: session.ns };
  session.cks = cks;
  session.ns += 1;

  const { key, nonce } = expand(messageKey);
  return { header, ct: aeadEncrypt(key, nonce, plaintext, headerBytes(header)) };
}

/**
 * Decrypts a message. This may change the session even if it throws, so pass a copy if the old
 * state is still needed.
 */
export function ratchetDecrypt(
  session: RatchetSession,
  header: RatchetHeader,
  ct: Uint8Array,
  maxSkip: number = MAX_SKIP,
): Uint8Array {
  const messageKey = takeSkippedKey(session, header) ?? nextKey(session, header, maxSkip);
  const { key, nonce } = expand(messageKey);
  return aeadDecrypt(key, nonce, ct, headerBytes(header));
}

function takeSkippedKey(session: RatchetSession, header: RatchetHeader): Uint8Array | undefined {
  const id = skippedId(header.dhPub, header.n);
  const messageKey = session.skipped.get(id);
  session.skipped.delete(id);
  return messageKey;
}

function nextKey(session: RatchetSession, header: RatchetHeader, maxSkip: number): Uint8Array {
  if (header.dhPub !== session.dhr) {
    skipMessageKeys(session, header.pn, maxSkip);
    turn(session, header.dhPub);
  }
  skipMessageKeys(session, header.n, maxSkip);
  if (!session.ckr) throw new CryptoError('INVALID_INPUT', '接收链未建立。');

  const [messageKey, ckr] = chainStep(session.ckr);
  session.ckr = ckr;
  session.nr += 1;
  return messageKey;
}

/**
 * Derives new keys for both directions and numbers messages from 0 again, because the peer has sent
 * a new ratchet key.
 */
function turn(session: RatchetSession, dhPub: string): void {
  session.pn = session.ns;
  session.ns = 0;
  session.nr = 0;
  session.dhr = dhPub;

  const peerKey = hexToBytes(dhPub);
  [session.rk, session.ckr] = rootStep(session.rk, session.dhs, peerKey);
  session.dhs = x25519KeyPair();
  [session.rk, session.cks] = rootStep(session.rk, session.dhs, peerKey);
}

/** Stores the keys of all messages before `until` that haven't arrived yet. */
export function skipMessageKeys(session: RatchetSession, until: number, maxSkip: number): void {
  if (!session.ckr || session.nr >= until) return;
  if (session.nr + maxSkip < until) {
    throw new CryptoError('INVALID_INPUT', `跳过的消息数超过上限 ${maxSkip}。`);
  }
  while (session.nr < until) {
    const [messageKey, ckr]: [Uint8Array, Uint8Array] = chainStep(session.ckr);
    session.skipped.set(skippedId(session.dhr, session.nr), messageKey);
    session.ckr = ckr;
    session.nr += 1;
  }
  // Limits the stored keys of skipped messages. Otherwise a peer could make this device store any
  // number of them.
  limitSkipped(session, 2 * maxSkip);
}

/**
 * Removes the oldest keys of messages that haven't arrived yet. All these keys are copied and saved
 * with each message, so there must not be too many.
 */
export function limitSkipped({ skipped }: RatchetSession, most: number): void {
  for (const id of skipped.keys()) {
    if (skipped.size <= most) return;
    skipped.delete(id);
  }
}

export const cloneSession = (session: RatchetSession): RatchetSession => ({
  ...session,
  dhs: { secretKey: session.dhs.secretKey.slice(), publicKey: session.dhs.publicKey.slice() },
  rk: session.rk.slice(),
  cks: session.cks?.slice() ?? null,
  ckr: session.ckr?.slice() ?? null,
  skipped: new Map(Array.from(session.skipped, ([id, key]) => [id, key.slice()])),
});

/** Shared, because creating an encoder takes longer than using it. */
const encoder = new TextEncoder();

const skippedId = (dhPub: string | null, n: number): string => `${dhPub}:${n}`;

const headerBytes = ({ dhPub, pn, n }: RatchetHeader): Uint8Array =>
  encoder.encode(`${dhPub}:${pn}:${n}`);

/** Returns the next root key and a new chain key. */
function rootStep(rk: Uint8Array, own: KeyPair, peerKey: Uint8Array): [Uint8Array, Uint8Array] {
  const secret = x25519SharedSecret(own.secretKey, peerKey);
  const keys = deriveKey(secret, { salt: rk, info: ROOT_INFO, length: 2 * KEY_LENGTH });
  return [keys.slice(0, KEY_LENGTH), keys.slice(KEY_LENGTH)];
}

/** Returns the key of one message and the next chain key. */
const chainStep = (chainKey: Uint8Array): [Uint8Array, Uint8Array] => [
  primitives.hmacSha256(chainKey, MESSAGE_KEY_INPUT),
  primitives.hmacSha256(chainKey, NEXT_CHAIN_KEY_INPUT),
];

/**
 * Derives the key and the nonce for encrypting one message. The nonce needn't be random, because
 * each message has its own key.
 */
function expand(messageKey: Uint8Array): { key: Uint8Array; nonce: Uint8Array } {
  const keys = deriveKey(messageKey, { info: MESSAGE_INFO, length: KEY_LENGTH + NONCE_LENGTH });
  return { key: keys.subarray(0, KEY_LENGTH), nonce: keys.subarray(KEY_LENGTH) };
}
