import { type ICryptoInterface, type KeyPair, pureJsCrypto } from '@libp2p/noise';
import { primitives } from '@/platform/primitives';

const KEY_LENGTH = 32;

/**
 * Encrypts the connections to relays. The keys are agreed on with the phone's native functions,
 * because in JavaScript that would block the app for a moment at each connection.
 */
export const relayEncryption: ICryptoInterface = {
  ...pureJsCrypto,
  generateX25519KeyPair: () => keyPairOf(primitives.randomBytes(KEY_LENGTH)),
  generateX25519KeyPairFromSeed: keyPairOf,
  generateX25519SharedKey: (privateKey, publicKey) =>
    primitives.x25519.sharedSecret(privateKey.subarray(), publicKey.subarray()),
};

function keyPairOf(privateKey: Uint8Array): KeyPair {
  return { privateKey, publicKey: primitives.x25519.publicKey(privateKey) };
}
