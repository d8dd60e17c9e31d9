import { hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import {
  type DeviceKeys,
  initRatchet,
  type KeyPair,
  openEnvelope,
  type PreKeyBundle,
  type RatchetSession,
  type SealedEnvelope,
  sealEnvelope,
  type X3dhInitMessage,
  x3dhInitiate,
  x3dhRespond,
} from '@/services/crypto';
import { utf8Decode } from '@/services/crypto/utf8';
import type { DeviceSession } from '@/services/e2ee/device-record';

type Signer = Pick<DeviceSession, 'signerSk' | 'signerPub' | 'grant'>;

/**
 * Begins a session. The returned handshake has to be sent to the peer's device with the first
 * messages.
 */
export function initiateSession(
  own: Pick<DeviceKeys, 'ik'>,
  bundle: PreKeyBundle,
): { session: RatchetSession; init: X3dhInitMessage } {
  const { sk, initMessage: init } = x3dhInitiate(own, bundle);
  const peerDhPub = hexToBytes(bundle.spkPub);
  return { session: initRatchet({ role: 'initiator', sk, peerDhPub }), init };
}

export function respondSession(
  own: Pick<DeviceKeys, 'ik' | 'spk' | 'opks'>,
  init: X3dhInitMessage,
): { session: RatchetSession } {
  const { sk } = x3dhRespond(own, init);
  return { session: initRatchet({ role: 'responder', sk, selfDh: own.spk }) };
}

/**
 * Encrypts bytes for the devices at the other end of these sessions. This changes every session, so
 * save them all.
 */
export function sealBytes(
  plaintext: Uint8Array,
  sessions: RatchetSession[],
  { signerSk, signerPub, grant }: Signer,
  nonce?: Uint8Array,
): SealedEnvelope {
  const signer: KeyPair = { secretKey: hexToBytes(signerSk), publicKey: hexToBytes(signerPub) };
  return sealEnvelope(plaintext, sessions, signer, grant, nonce);
}

export const sealText = (text: string, sessions: RatchetSession[], signer: Signer) =>
  sealBytes(utf8ToBytes(text), sessions, signer);

export const openText = (
  envelope: SealedEnvelope,
  session: RatchetSession,
  peerAccountIkPub: string,
): string => utf8Decode(openEnvelope(envelope, session, peerAccountIkPub));
