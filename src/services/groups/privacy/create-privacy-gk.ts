import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { parseSecretJson } from '@/lib/secret-json';
import { createSnapshot } from '@/lib/snapshot';
import type { GroupIdentity } from '@/services/crypto';
import { pseudonymOf } from '@/services/crypto/social-crypto';
import type { SecretStore } from '@/services/groups/secret-store';
import { privacyAdmissionId } from './privacy-leave';
import { createPrivacyLeaveOutbox } from './privacy-leave-outbox';

interface PrivacyGkPorts {
  store: SecretStore;
  clearPrivacyInviteLink(did: Did, groupId: string): Promise<void>;
}

/** An identity's keys in one private group, as stored in JSON. All values are in hex. */
interface StoredIdentity {
  signSk: string;
  signPub: string;
  boxSk: string;
  boxPub: string;
}

/**
 * Stores the keys with which an identity signs and decrypts as a member of each private group, and
 * the public signing key of the group's owner.
 */
export function createPrivacyGk({ store, clearPrivacyInviteLink }: PrivacyGkPorts) {
  const privacyLeaves = createPrivacyLeaveOutbox(store);
  /**
   * The identity's public keys that were read from the phone's secure storage so far, by the name
   * of their entry. Screens use them because they can't wait for that storage.
   */
  const signPubs = createSnapshot<ReadonlyMap<string, string>>(new Map());

  const rememberAdmission = (did: Did, groupId: string, signSecretKey: Uint8Array): Promise<void> =>
    privacyLeaves.rememberAdmission(did, groupId, privacyAdmissionId(signSecretKey));

  async function read(did: Did, groupId: string): Promise<GroupIdentity | null> {
    const text = await store.get(identityKey(did, groupId));
    const stored = text === null ? null : decodeIdentity(text);
    if (!stored) return null;

    const identity: GroupIdentity = {
      sign: { secretKey: hexToBytes(stored.signSk), publicKey: hexToBytes(stored.signPub) },
      box: { secretKey: hexToBytes(stored.boxSk), publicKey: hexToBytes(stored.boxPub) },
    };
    const key = identityKey(did, groupId);
    const isKnown = () => signPubs.get().get(key) === stored.signPub;
    if (!isKnown()) {
      await rememberAdmission(did, groupId, identity.sign.secretKey);
      if (!isKnown()) signPubs.set(new Map(signPubs.get()).set(key, stored.signPub));
    }
    return identity;
  }

  const getGk = async (did: Did, groupId: string): Promise<GroupIdentity | null> =>
    (await read(did, groupId).catch(logFailureOf('get'))) ?? null;

  return {
    privacyLeaves,
    getGk,

    /**
     * Stores the identity's keys for a private group on this device. A failure is only logged,
     * because an encrypted copy also goes to a server.
     */
    async putGk(did: Did, groupId: string, { sign, box }: GroupIdentity): Promise<void> {
      const stored: StoredIdentity = {
        signSk: bytesToHex(sign.secretKey),
        signPub: bytesToHex(sign.publicKey),
        boxSk: bytesToHex(box.secretKey),
        boxPub: bytesToHex(box.publicKey),
      };
      await store
        .set(identityKey(did, groupId), JSON.stringify(stored))
        .then(() => rememberAdmission(did, groupId, sign.secretKey))
        .catch(logFailureOf('put'));
    },

    /**
     * Tells whether this device has the identity's keys in a group. Unlike `getGk`, it
     * distinguishes missing keys from keys that can't be read.
     */
    async readGkState(did: Did, groupId: string): Promise<'absent' | 'present' | 'error'> {
      try {
        const text = await store.get(identityKey(did, groupId));
        if (text === null) return 'absent';
        return decodeIdentity(text) ? 'present' : 'error';
      } catch (error) {
        logFailureOf('get')(error);
        return 'error';
      }
    },

    /**
     * Removes the keys, but keeps the id of the membership that they belonged to. Another device
     * may report later that it has left the group, and the id tells which membership it means.
     * Never fails.
     */
    async clearGk(did: Did, groupId: string): Promise<void> {
      const removals = [
        store.remove(identityKey(did, groupId)),
        store.remove(ownerKey(did, groupId)),
        clearPrivacyInviteLink(did, groupId),
      ];
      await Promise.all(removals.map((removal) => removal.catch(logFailureOf('clear'))));
    },

    async putGroupOwnerAnon(did: Did, groupId: string, ownerAnon: string): Promise<void> {
      await store
        .set(ownerKey(did, groupId), ownerAnon.toLowerCase())
        .catch(logFailureOf('putOwnerAnon'));
    },

    async getGroupOwnerAnon(did: Did, groupId: string): Promise<string | null> {
      const key = await store.get(ownerKey(did, groupId)).catch(logFailureOf('getOwnerAnon'));
      return key && /^[0-9a-f]{64}$/.test(key) ? key : null;
    },

    /**
     * Whether `admissionId` names the identity's present membership in the group, or the last one
     * if there is none now.
     */
    async matchesPrivacyAdmission(
      did: Did,
      groupId: string,
      admissionId: string,
    ): Promise<boolean> {
      const identity = await getGk(did, groupId);
      const current = identity
        ? privacyAdmissionId(identity.sign.secretKey)
        : await privacyLeaves.lastAdmission(did, groupId);
      return current === admissionId;
    },

    subscribePrivacySignPub: signPubs.subscribe,

    /**
     * The key by which the group knows this identity, in hex. Null until the stored keys were read.
     */
    getMySignPubHex: (did: Did, groupId: string): string | null =>
      signPubs.get().get(identityKey(did, groupId)) ?? null,

    async hydrateMySignPub(did: Did, groupId: string): Promise<void> {
      if (!signPubs.get().has(identityKey(did, groupId))) await getGk(did, groupId);
    },

    clearMySignPub(did: Did, groupId: string): void {
      const left = new Map(signPubs.get());
      if (left.delete(identityKey(did, groupId))) signPubs.set(left);
    },
  };
}

/** The name under which other members see the owner of this key. */
export const pseudonymFromSignPubHex = (groupId: string, signPub: string): string =>
  pseudonymOf(groupId, hexToBytes(signPub));

const logFailureOf = (operation: string) => logFailure(`[privacy-gk] ${operation} 失败:`);

const identityKey = (did: Did, groupId: string): string => `privgk.${didHex(did)}.${groupId}`;

const ownerKey = (did: Did, groupId: string): string => `privgk-owner.${didHex(did)}.${groupId}`;

/** Null if a field is missing. Fails if the text is no JSON. */
function decodeIdentity(text: string): StoredIdentity | null {
  const { signSk, signPub, boxSk, boxPub } = Object(parseSecretJson(text));
  return signSk && signPub && boxSk && boxPub ? { signSk, signPub, boxSk, boxPub } : null;
}
