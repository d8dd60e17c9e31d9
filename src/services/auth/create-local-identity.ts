import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { AccountEntry } from '@/services/account/account-list';
import type * as Devices from '@/services/e2ee/device-session';
import type { storeGetAccountIK } from '@/services/store/account-calls';
import type { FoundSession } from './already-registered';

interface LocalIdentityPorts
  extends Pick<typeof Devices, 'deviceSessionForDid' | 'saveDeviceSession'> {
  listAccounts(): readonly AccountEntry[];
  signedInDid(): Did | null;
  storeGetAccountIK: typeof storeGetAccountIK;
}

/**
 * Functions that protect the device keys of this phone's identities while the user adds another
 * one.
 */
export function createLocalIdentity(ports: LocalIdentityPorts) {
  return {
    /**
     * Finds the identity on this phone that belongs to a sign-in and isn't revoked. Call this
     * before restoring an identity from its backup: that may register this phone as a new device,
     * even if the user then decides not to use the identity. Rejects if the store can't be asked
     * whether the identity is revoked.
     */
    async liveLocalIdentity(
      method: AccountEntry['method'],
      owner: string,
    ): Promise<FoundSession | null> {
      const isOwn = (entry: AccountEntry) =>
        entry.method === method && !!owner && isSameOwner(method, entry.owner, owner);
      for (const { did } of ports.listAccounts().filter(isOwn)) {
        const session = await ports.deviceSessionForDid(did);
        if (session && (await ports.storeGetAccountIK(did)).valid) return { did, session };
      }
      return null;
    },

    /**
     * Makes the signed-in identity the active one on this phone again, because creating another
     * identity has changed that. Does nothing if the user has signed in with the new identity.
     * Never rejects.
     */
    async reactivateSignedInDevice(created: Did): Promise<void> {
      const did = ports.signedInDid();
      if (!did || didHex(did) === didHex(created)) return;
      const session = await ports.deviceSessionForDid(did);
      if (!session) return;
      await ports
        .saveDeviceSession(session, { strict: true })
        .catch(logFailure('[register] 恢复当前身份会话失败:'));
    },
  };
}

/**
 * Whether two sign-ins belong to the same person. Wallet addresses can differ in upper and lower
 * case.
 */
const isSameOwner = (method: AccountEntry['method'], one: string | undefined, other: string) =>
  method === 'wallet' ? one?.toLowerCase() === other.toLowerCase() : one === other;
