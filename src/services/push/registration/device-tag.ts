import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { createSharedRuns } from '@/lib/shared-runs';
import { randomBytes } from '@/services/crypto/primitives';
import { kvGet, kvSet } from '@/state/persist';

const TAG_BYTES = 16;

interface DeviceTagPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
}

/** Where the tag for a group's address is kept, in hex. */
export const DEVICE_TAG_PREFIX = 'push.devtag.v1.';

/** By which a private group knows this phone, without learning whose it is: another in each group. */
export function createDeviceTags(ports: DeviceTagPorts) {
  const tags = createSharedRuns<Uint8Array>();
  const known = new Map<string, Uint8Array>();

  async function readOrMake(address: string): Promise<Uint8Array> {
    const key = DEVICE_TAG_PREFIX + address;
    const stored = await ports.kvGet(key);
    const isTag = typeof stored === 'string' && /^[0-9a-f]{32}$/i.test(stored);
    const tag = isTag ? hexToBytes(stored) : randomBytes(TAG_BYTES);
    if (!isTag) {
      await ports.kvSet(key, bytesToHex(tag));
      console.log(`[push] 为隐私群 ${address.slice(0, 8)}… 生成新的 dev_tag`);
    }
    known.set(address, tag);
    return tag;
  }

  return {
    /** Takes the group's address in hex. */
    async devTagFor(groupAddress: string): Promise<Uint8Array> {
      const address = groupAddress.toLowerCase();
      return known.get(address) ?? tags.run(address, () => readOrMake(address));
    },
  };
}

export const { devTagFor } = createDeviceTags({
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
});
