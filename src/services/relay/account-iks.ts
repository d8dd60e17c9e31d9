import { chatDeviceSession, chatDiag } from '@/core/message-deps';
import { bodyOf, type Did, type DidHex, normalizeDid } from '@/lib/did';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { createSharedRuns } from '@/lib/shared-runs';
import { verifyGrant } from '@/services/crypto';
import { storeGetAccountIK } from '@/services/store/account-calls';

/** Whoever writes junk mustn't have the store asked for each of it. */
const AGAIN_MS = 5000;

interface AccountIkPorts {
  askStore(did: Did): Promise<{ accountIkPub: string; valid: boolean }>;
  isFalseForOwn: typeof isFalseForOwn;
}

/**
 * The account keys of senders. They never change, so they are kept when the app comes back. But a store
 * may name a false one: until a message has opened under a key, it is forgotten by the first that doesn't
 * come from whom it should, and asked for again.
 */
export function createAccountIks(ports: AccountIkPorts) {
  const known = new Map<DidHex, string>();
  const proven = new Set<DidHex>();
  const lookUps = createSharedRuns<string>();
  const askedAgainAt = new Map<DidHex, number>();

  const getPeerAccountIk = async (peer: DidHex): Promise<string> =>
    known.get(peer) ?? lookUps.run(peer, () => ask(peer));

  async function ask(peer: DidHex): Promise<string> {
    const did = normalizeDid(peer);
    const { accountIkPub, valid } = await ports.askStore(did);
    const shown = accountIkPub.slice(0, 8) || '(空!)';
    const who = peer.slice(0, 8);
    console.log('[getPeerAccountIk] peer=', who, '→ ikPub=', shown, 'valid=', valid);
    if (!accountIkPub || (await ports.isFalseForOwn(did, accountIkPub))) return '';
    known.set(peer, accountIkPub);
    return accountIkPub;
  }

  function doubtAccountIk(peer: DidHex): boolean {
    if (proven.has(peer)) return false;
    known.delete(peer);
    return true;
  }

  return {
    /** What the store has told before. Within the session lock nobody may wait for it. */
    knownAccountIk: (peer: DidHex): string | undefined => known.get(peer),

    /** Empty for an identity that the store doesn't know. */
    getPeerAccountIk,

    proveAccountIk: (peer: DidHex): void => void proven.add(peer),

    /** Whether the key may be false. Then the next who needs it asks for it again. */
    doubtAccountIk,

    /** Whether the store names another key by now. For whoever can't keep a message until later. */
    async hasOtherAccountIk(peer: DidHex): Promise<boolean> {
      const before = known.get(peer);
      const now = nowMonotonic();
      const isSoon = now - (askedAgainAt.get(peer) ?? Number.NEGATIVE_INFINITY) < AGAIN_MS;
      if (isSoon || !doubtAccountIk(peer)) return false;
      askedAgainAt.set(peer, now);
      return (await getPeerAccountIk(peer)) !== (before ?? '');
    },

    /** For another identity of this phone, which may have been looked up as anybody else. */
    forgetAccountIk(peer: DidHex): void {
      known.delete(peer);
      proven.delete(peer);
    },
  };
}

/**
 * The own account key has let this device in, which proves it. With another one the store could add
 * itself to the own devices, and they get a copy of all that is sent.
 */
export async function isFalseForOwn(did: Did, accountIkPub: string): Promise<boolean> {
  const own = await chatDeviceSession().loadDeviceSession();
  if (!own || bodyOf(own.did) !== bodyOf(did) || verifyGrant(own.grant, accountIkPub)) return false;
  chatDiag('send', 'warn', 'The store names a false account key for the own identity');
  return true;
}

export const accountIks = createAccountIks({
  askStore: (did) => storeGetAccountIK(did),
  isFalseForOwn,
});
