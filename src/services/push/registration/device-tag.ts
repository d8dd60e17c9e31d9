import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { nothingIfDamaged } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { deriveKey, randomBytes } from '@/services/crypto/primitives';
import { kvGet, kvSet } from '@/state/persist';

const TAG_BYTES = 16;

interface DeviceTagPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
}

/**
 * A private group identifies this phone by a tag that is derived from a secret. The secret's
 * storage key consists of this prefix and the group's address, a hash of its id, in hex.
 */
export const DEVICE_TAG_PREFIX = 'push.devtag.v1.';

/**
 * Makes the tags by which a private group identifies a member's phone. They reveal neither the
 * identity nor the phone: if two identities of one phone are in the same group, they have different
 * tags.
 */
export function createDeviceTags(ports: DeviceTagPorts) {
  const running = createSharedRuns<Uint8Array>();
  const secrets = new Map<string, Uint8Array>();

  async function readOrMake(address: string): Promise<Uint8Array> {
    const key = DEVICE_TAG_PREFIX + address;
    const stored = await ports.kvGet(key);
    const isSecret = typeof stored === 'string' && /^[0-9a-f]{32}$/i.test(stored);
    const secret = isSecret ? hexToBytes(stored) : randomBytes(TAG_BYTES);
    if (!isSecret) {
      await ports.kvSet(key, bytesToHex(secret));
      console.log(`[push] 为隐私群 ${address.slice(0, 8)}… 生成新的 dev_tag`);
    }
    secrets.set(address, secret);
    return secret;
  }

  return {
    /**
     * Returns the tag by which a private group identifies this phone. `groupAddress` is in hex,
     * `signPub` is the member's signing key in that group.
     */
    async devTagFor(groupAddress: string, signPub: Uint8Array): Promise<Uint8Array> {
      const address = groupAddress.toLowerCase();
      const secret =
        secrets.get(address) ?? (await running.run(address, () => readOrMake(address)));
      return deriveKey(secret, { info: signPub, length: TAG_BYTES });
    },
  };
}

export const { devTagFor } = createDeviceTags({
  kvGet: (key) => kvGet(key).catch(nothingIfDamaged),
  kvSet,
});
