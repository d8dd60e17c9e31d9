import { concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { messageOf } from '@/lib/errors';
import { primitives } from '@/platform/primitives';
import { CryptoError } from './errors';

const KEY_LENGTH = 32;
const NO_SALT = new Uint8Array(KEY_LENGTH);

/** Both keys have 32 bytes. The secret key is the seed for Ed25519, and the scalar for X25519. */
export interface KeyPair {
  secretKey: Uint8Array;
  publicKey: Uint8Array;
}

export function randomBytes(length: number): Uint8Array {
  if (!Number.isInteger(length) || length < 0) {
    throw new CryptoError('INVALID_INPUT', `randomBytes length 必须为非负整数，收到 ${length}。`);
  }
  return primitives.randomBytes(length);
}

export function ed25519KeyPair(): KeyPair {
  const secretKey = randomBytes(KEY_LENGTH);
  return { secretKey, publicKey: primitives.ed25519.keyPairFromSeed(secretKey).publicKey };
}

export function ed25519Sign({ secretKey, publicKey }: KeyPair, message: Uint8Array): Uint8Array {
  return primitives.ed25519.sign(message, concatBytes(secretKey, publicKey));
}

export const ed25519Verify = (
  signature: Uint8Array,
  message: Uint8Array,
  publicKey: Uint8Array,
): boolean => primitives.ed25519.verify(signature, message, publicKey);

/** Returns false if the check throws. Use it for data from strangers, which may be malformed. */
export function holds(check: () => boolean): boolean {
  try {
    return check();
  } catch {
    return false;
  }
}

export function x25519KeyPair(): KeyPair {
  const secretKey = randomBytes(KEY_LENGTH);
  return { secretKey, publicKey: primitives.x25519.publicKey(secretKey) };
}

/** The X25519 form of a public Ed25519 key. With it, others encrypt for whoever signs with that key. */
export const toX25519 = (signPub: Uint8Array): Uint8Array =>
  primitives.ed25519.toX25519PublicKey(signPub);

/**
 * The secret X25519 key that belongs to `toX25519(publicKey)`. On phones it takes a small part of the
 * time that the public one takes.
 */
export const toX25519Secret = ({ secretKey, publicKey }: KeyPair): Uint8Array =>
  primitives.ed25519.toX25519PrivateKey(concatBytes(secretKey, publicKey));

/** The key pair that decrypts what was encrypted with the X25519 form of a public Ed25519 key. */
export const toX25519Pair = (pair: KeyPair): KeyPair => ({
  secretKey: toX25519Secret(pair),
  publicKey: toX25519(pair.publicKey),
});

export const x25519SharedSecret = (secretKey: Uint8Array, publicKey: Uint8Array): Uint8Array =>
  primitives.x25519.sharedSecret(secretKey, publicKey);

/**
 * HKDF with SHA-256. Code that runs for every message should pass `info` as bytes, so that the text
 * isn't converted each time.
 */
export function deriveKey(
  inputKey: Uint8Array,
  {
    info,
    length = KEY_LENGTH,
    salt = NO_SALT,
  }: { info: string | Uint8Array; length?: number; salt?: Uint8Array },
): Uint8Array {
  const infoBytes = typeof info === 'string' ? utf8ToBytes(info) : info;
  return primitives.hkdfSha256(inputKey, { salt, info: infoBytes, length });
}

/** XChaCha20-Poly1305. Returns the encrypted data followed by the 16-byte tag. */
export const aeadEncrypt = (
  key: Uint8Array,
  nonce: Uint8Array,
  plaintext: Uint8Array,
  associatedData?: Uint8Array,
): Uint8Array => primitives.xchacha20poly1305.seal(plaintext, { key, nonce, associatedData });

export function aeadDecrypt(
  key: Uint8Array,
  nonce: Uint8Array,
  ciphertext: Uint8Array,
  associatedData?: Uint8Array,
): Uint8Array {
  try {
    return primitives.xchacha20poly1305.open(ciphertext, { key, nonce, associatedData });
  } catch (error) {
    throw new CryptoError(
      'DECRYPT_FAILED',
      `AEAD 解密失败（tag/AAD 不匹配或密文被篡改）：${messageOf(error)}`,
    );
  }
}
