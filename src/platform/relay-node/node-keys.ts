import { privateKeyFromRaw } from '@libp2p/crypto/keys';
import type { PrivateKey } from '@libp2p/interface';
import { fromString } from 'uint8arrays/from-string';
import { toString as toText } from 'uint8arrays/to-string';
import { relayEncryption } from './relay-encryption';

interface NodeKeys {
  /** Determines the peer id. */
  privateKey: PrivateKey;
  /** Takes part in the encryption. Each connection begins with a signature of its public part. */
  staticNoiseKey: Uint8Array;
}

/**
 * The keys of this process's nodes. After each pause in the background, a new node needs the same
 * ones, and computing them would block a phone for a moment.
 */
const known = new Map<string, NodeKeys>();

/** Returns the keys of the node whose secp256k1 private key this is, in hex. */
export function nodeKeysOf(hex: string): NodeKeys {
  const keys = known.get(hex) ?? {
    privateKey: signingOnce(privateKeyFromRaw(fromString(hex, 'hex'))),
    staticNoiseKey: relayEncryption.generateX25519KeyPair().privateKey,
  };
  known.set(hex, keys);
  return keys;
}

/**
 * Changes a key so that it remembers its signatures. Nodes sign only the public part of their
 * `staticNoiseKey`, for each relay again.
 */
function signingOnce(key: PrivateKey): PrivateKey {
  const sign = key.sign.bind(key);
  const signatures = new Map<string, ReturnType<typeof sign>>();
  key.sign = (message) => {
    const text = toText(message.subarray(), 'hex');
    const signature = signatures.get(text) ?? sign(message);
    signatures.set(text, signature);
    return signature;
  };
  return key;
}
