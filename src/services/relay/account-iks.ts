import { chatDeviceSession, chatDiag } from '@/core/message-deps';
import { bodyOf, canonicalDid, type Did, type DidHex } from '@/lib/did';
import { createSharedRuns } from '@/lib/shared-runs';
import { verifyGrant } from '@/services/crypto';
import { storeGetAccountIK } from '@/services/store/account-calls';

const known = new Map<DidHex, string>();
const proven = new Set<DidHex>();
const lookUps = createSharedRuns<string>();

async function ask(peer: DidHex): Promise<string> {
  const did = canonicalDid(peer);
  const { accountIkPub, valid } = await storeGetAccountIK(did);
  const shown = accountIkPub.slice(0, 8) || '(空!)';
  const who = peer.slice(0, 8);
  console.log('[getPeerAccountIk] peer=', who, '→ ikPub=', shown, 'valid=', valid);
  if (!accountIkPub || (await isFalseForOwn(did, accountIkPub))) return '';
  known.set(peer, accountIkPub);
  return accountIkPub;
}

/**
 * Looks up the account keys of senders, which certify their devices. An account key never changes,
 * so it stays cached while the app runs. But a store may name a false one. So if a key fails to
 * verify a message, and has never verified one, the app forgets it and asks the store again.
 */
export const accountIks = {
  /**
   * A peer's account key, if the store has named it before. For code that holds the session lock,
   * which must not wait for the store.
   */
  knownAccountIk: (peer: DidHex): string | undefined => known.get(peer),

  /**
   * The account key of a peer. Empty if the store doesn't know them, or if the peer is the signed-in
   * user and the store names a false key.
   */
  getPeerAccountIk: async (peer: DidHex): Promise<string> =>
    known.get(peer) ?? lookUps.run(peer, () => ask(peer)),

  proveAccountIk: (peer: DidHex): void => void proven.add(peer),
  /** Whether a peer's account key is proven: it has verified the sender of a message. */
  isAccountIkProven: (peer: DidHex): boolean => proven.has(peer),

  /**
   * Forgets a peer's account key, which may be false, so that the next caller asks the store again.
   * Keeps the key and returns false if it has already verified a message.
   */
  doubtAccountIk(peer: DidHex): boolean {
    if (proven.has(peer)) return false;
    known.delete(peer);
    return true;
  },

  /**
   * Forgets a false account key of the identity that has just signed in. The key may have been
   * looked up while another identity was signed in, when `isFalseForOwn` couldn't check it.
   */
  forgetAccountIk(peer: DidHex): void {
    known.delete(peer);
    proven.delete(peer);
  },
};

/**
 * Whether the store names a false account key for this user. The true key has signed the proof that
 * this device belongs to the account. With a false one, the store could add a device of its own to
 * the user's devices, which get a copy of every message.
 */
export async function isFalseForOwn(did: Did, accountIkPub: string): Promise<boolean> {
  const own = await chatDeviceSession().loadDeviceSession();
  if (!own || bodyOf(own.did) !== bodyOf(did) || verifyGrant(own.grant, accountIkPub)) return false;
  chatDiag('send', 'warn', 'The store names a false account key for the own identity');
  return true;
}
