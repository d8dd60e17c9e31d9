import { secp256k1 } from '@noble/curves/secp256k1.js';
import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import type { showAlert } from '@/platform/alert';
import { primitives } from '@/platform/primitives';
import type { WalletProvider, WalletSession } from './wallet-kit-provider';
import { walletRefusal } from './wallet-refusal';

/** Everybody can read this private key, so it must never own anything of value. */
const KEY = new Uint8Array(32).fill(1);

const ADDRESS = addressOf(KEY);

/** A wallet inside the app, for the local network. It asks before it connects or signs. */
export function createTestWallet(ask: typeof showAlert): WalletProvider {
  let session: WalletSession | null = null;
  const uriListeners = new Set<(uri: string) => void>();

  const approve = (question: string, yes: string): Promise<void> =>
    new Promise((resolve, reject) => {
      ask('Test wallet', question, [
        { label: 'Cancel', onPress: () => reject(walletRefusal()) },
        { label: yes, onPress: resolve },
      ]);
    });

  return {
    get session() {
      return session;
    },
    onPairingUri(listener) {
      uriListeners.add(listener);
      return () => uriListeners.delete(listener);
    },
    onSessionEnd: () => () => {},

    async connect({ required, optional }) {
      for (const listener of uriListeners) listener('wc:test-wallet');
      await approve(`Connect ${ADDRESS}?`, 'Connect');
      const chains = [...new Set([...required.chains, ...optional.chains])];
      const accounts = chains.map((chain) => `${chain}:${ADDRESS}`);
      session = { accounts, chains, peerName: 'Test wallet' };
    },

    setDefaultChain() {},

    async disconnect() {
      session = null;
    },

    async request({ method, params = [] }) {
      if (method !== 'personal_sign') throw new Error(`The test wallet doesn't know ${method}`);
      const bytes = hexToBytes(String(params[0]).slice(2));
      await approve(new TextDecoder().decode(bytes), 'Sign');
      return personalSign(bytes);
    },
  };
}

/**
 * Returns 65 bytes in hexadecimal: the signature, and a last byte that allows computing the public
 * key.
 */
function personalSign(bytes: Uint8Array): string {
  const opening = utf8ToBytes(`\x19Ethereum Signed Message:\n${bytes.length}`);
  const digest = primitives.keccak256(concatBytes(opening, bytes));
  const signature = secp256k1.sign(digest, KEY, { prehash: false, format: 'recovered' });
  const [recovery = 0] = signature;
  return `0x${bytesToHex(signature.subarray(1))}${(27 + recovery).toString(16)}`;
}

function addressOf(key: Uint8Array): string {
  const [, ...point] = secp256k1.getPublicKey(key, false);
  return `0x${bytesToHex(primitives.keccak256(Uint8Array.from(point)).subarray(12))}`;
}
