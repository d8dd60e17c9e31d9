import { hsalsa } from '@noble/ciphers/salsa.js';
import { concatBytes, copyBytes, u8, u32, utf8ToBytes } from '@noble/hashes/utils.js';
import { primitives } from '@/platform/primitives';
import { failingAs } from './checks';
import { CryptoError } from './errors';
import { type KeyPair, x25519KeyPair, x25519SharedSecret } from './primitives';

// This file makes and decrypts sealed boxes as libsodium does: only the recipient can read them,
// and nobody can tell who has encrypted them.

const PUBLIC_KEY_LENGTH = 32;
const TAG_LENGTH = 16;
const NONCE_LENGTH = 24;

export function sealToBox(recipientPub: Uint8Array, plaintext: Uint8Array): Uint8Array {
  const ephemeral = x25519KeyPair();
  const box = primitives.xsalsa20poly1305.seal(plaintext, {
    key: boxKey(ephemeral.secretKey, recipientPub),
    nonce: boxNonce(ephemeral.publicKey, recipientPub),
  });
  return concatBytes(ephemeral.publicKey, box);
}

export const openSealedBox = (recipient: KeyPair, sealed: Uint8Array): Uint8Array =>
  failingAs('SEALED_BOX_OPEN_FAILED', 'SealedBox 解封失败（非本收件人 / 篡改）：', () =>
    sealedBoxOpen(recipient.publicKey, recipient.secretKey, sealed),
  );

export function sealedBoxOpen(
  recipientPub: Uint8Array,
  recipientSecret: Uint8Array,
  sealed: Uint8Array,
): Uint8Array {
  if (sealed.length <= PUBLIC_KEY_LENGTH + TAG_LENGTH) {
    throw new CryptoError(
      'INVALID_INPUT',
      `SealedBox 长度非法：${sealed.length}（至少 32B 公钥 + 16B tag）。`,
    );
  }
  const ephemeralPub = sealed.subarray(0, PUBLIC_KEY_LENGTH);
  return failingAs('DECRYPT_FAILED', 'SealedBox 解封失败（错私钥 / 篡改）：', () =>
    primitives.xsalsa20poly1305.open(sealed.subarray(PUBLIC_KEY_LENGTH), {
      key: boxKey(recipientSecret, ephemeralPub),
      nonce: boxNonce(ephemeralPub, recipientPub),
    }),
  );
}

const boxNonce = (ephemeralPub: Uint8Array, recipientPub: Uint8Array): Uint8Array =>
  primitives.blake2b(concatBytes(ephemeralPub, recipientPub), NONCE_LENGTH);

const EXPAND = u32(utf8ToBytes('expand 32-byte k'));
const NO_INPUT = new Uint32Array(4);

/** The encryption key: HSalsa20 of the shared secret. */
function boxKey(ownSecret: Uint8Array, peerPub: Uint8Array): Uint8Array {
  const key = new Uint32Array(8);
  // The secret is copied, because `u32` requires that its bytes begin at a multiple of four in
  // memory.
  hsalsa(EXPAND, u32(copyBytes(x25519SharedSecret(ownSecret, peerPub))), NO_INPUT, key);
  return u8(key);
}
