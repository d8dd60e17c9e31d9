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

/** Looks after the identities that this phone already has while another one is added. */
export function createLocalIdentity(ports: LocalIdentityPorts) {
  return {
    /**
     * The living identity that a sign-in has on this phone. Recovering it instead would make a new
     * device and remove this one, also when the user then thinks better of it. Fails when nobody
     * can tell whether it lives.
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
     * A new identity's keys became the active ones, but until it signs in another one goes on.
     * Never fails.
     */
    async keepSignedInSession(created: Did): Promise<void> {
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

/** Wallets write the same address in different cases. */
const isSameOwner = (method: AccountEntry['method'], one: string | undefined, other: string) =>
  method === 'wallet' ? one?.toLowerCase() === other.toLowerCase() : one === other;
