import { hexToBytes } from '@noble/hashes/utils.js';
import { type Did, didHex } from '@/lib/did';
import type { KeyPair } from '@/services/crypto';
import { deriveRemarkPdk } from '@/services/crypto/social-crypto';
import { bytesToHex } from '@/services/store/bytes';

interface RemarkKeyPorts {
  get(key: string): Promise<string | null>;
  set(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
}

/**
 * Stores the account data key, which encrypts the data that an identity keeps on servers for
 * itself. All devices of the identity have the same key.
 */
export function createRemarkKey({ get, set, remove }: RemarkKeyPorts) {
  async function storeRemarkPdk(did: Did, key: string): Promise<void> {
    if (!/^[0-9a-f]{64}$/.test(key)) throw new Error('无效的账号数据密钥');
    await set(nameOf(did), key);
  }

  return {
    /**
     * Saves on this device the key that encrypts the identity's own data on servers. Another device
     * has sent this key in hexadecimal.
     */
    storeRemarkPdk,

    /**
     * Derives the key for the identity's own data on servers from the account key, and stores it.
     */
    cacheRemarkPdk: (accountIk: KeyPair, did: Did): Promise<void> =>
      storeRemarkPdk(did, bytesToHex(deriveRemarkPdk(accountIk))),

    /** Loads the account data key. Null if this device doesn't have it. */
    async loadRemarkPdk(did: Did): Promise<Uint8Array | null> {
      const key = await get(nameOf(did));
      return key && /^([0-9a-f]{2})+$/i.test(key) ? hexToBytes(key) : null;
    },

    clearRemarkPdk: (did: Did): Promise<void> => remove(nameOf(did)),
  };
}

const nameOf = (did: Did): string => `remark.pdk.${didHex(did)}`;
