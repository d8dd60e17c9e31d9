import { retryDue } from '@/services/relay/inbound/protocol-policy';
import type { PeerDeviceAddress } from '@/services/relay/inbound/relay-envelope';

const MAX_ENTRIES = 4096;

interface Failure {
  address: PeerDeviceAddress;
  tries: number;
  lastTry: number;
}

export type BypassBackoff = ReturnType<typeof createBypassBackoff>;

/**
 * Remembers messages that were tried before their turn and couldn't be decrypted, so that not every
 * batch tries them again.
 */
export function createBypassBackoff(now: () => number) {
  const failures = new Map<string, Failure>();

  return {
    isDue(message: string): boolean {
      const failure = failures.get(message);
      return !failure || retryDue({ ...failure, reason: 'crypto' }, now());
    },

    noteFailure(message: string, address: PeerDeviceAddress): void {
      const tries = (failures.get(message)?.tries ?? 0) + 1;
      failures.delete(message);
      failures.set(message, { address, tries, lastTry: now() });
      const [oldest] = failures.keys();
      if (failures.size > MAX_ENTRIES && oldest) failures.delete(oldest);
    },

    forget: (message: string): void => void failures.delete(message),

    /**
     * Lets messages that couldn't be decrypted be tried again at once, either all or only those of
     * one device.
     */
    forgetAll(address?: PeerDeviceAddress): void {
      for (const [message, failure] of failures) {
        if (!address || failure.address === address) failures.delete(message);
      }
    },
  };
}
