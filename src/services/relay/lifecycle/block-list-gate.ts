import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { DeviceSession } from '@/services/e2ee/device-record';

interface BlockListGatePorts {
  sameAccount(session: DeviceSession): boolean;
}

/** Makes received messages wait until it is known whom the user has blocked. */
export function createBlockListGate({ sameAccount }: BlockListGatePorts) {
  let gate: { did: Did; ready: Promise<unknown> } | undefined;

  return {
    setBlockListGate(did: Did, ready: Promise<unknown>): void {
      gate = { did, ready };
    },

    openGate(): void {
      gate = undefined;
    },

    /**
     * Resolves when it is known whom the user has blocked. Returns false if messaging no longer
     * runs for `session`.
     */
    async waitForBlockList(session: DeviceSession | null): Promise<boolean> {
      if (!session) return false;
      while (gate) {
        const current = gate;
        if (current.did !== session.did) return false;
        try {
          await current.ready;
        } catch (error) {
          logFailure('[relay-service] 屏蔽名单未就绪，暂缓消息处理:')(error);
          return false;
        }
        // Waits again if the list is being loaded anew meanwhile, for example because this device's
        // keys were saved.
        if (gate === current) break;
      }
      return sameAccount(session);
    },
  };
}
