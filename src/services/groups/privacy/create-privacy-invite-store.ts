import { bodyOf, type Did, didHex } from '@/lib/did';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { parseSecretJson } from '@/lib/secret-json';
import { MAX_INVITE_VERSION } from '@/services/groups/requests/invite-expiry';
import type { SecretStore } from '@/services/groups/secret-store';
import { b64ToBytes, bytesToB64 } from '@/services/store/bytes';
import { isSignedByOwner, parsePrivacyInvite } from './privacy-invite-link';

/** An owner's invite link with its version and the owner's key, as stored in JSON. */
interface SavedInvite {
  ver: number;
  ownerAnon: string;
  link: string;
}

/**
 * Stores the invite link that an owner has given out, so that the app always shows the same link.
 * Only a link with a higher version number replaces it.
 */
export function createPrivacyInviteLinks(store: SecretStore) {
  const inTurn = createKeyedQueue();
  const clears = new Map<string, number>();

  /**
   * Call this before the first `await` of an operation that ends with a save. The returned function
   * tells whether the link may still be saved, or was cleared meanwhile.
   */
  function capturePrivacyInviteLinkWrite(did: Did, groupId: string): () => boolean {
    const key = keyOf(did, groupId);
    const begun = clears.get(key);
    return () => clears.get(key) === begun;
  }

  async function read(key: string, groupId: string): Promise<SavedInvite | null> {
    const text = await store.get(key);
    return text === null ? null : checked(decodeSaved(text), groupId);
  }

  return {
    capturePrivacyInviteLinkWrite,

    /**
     * Reads the link that the owner has given out for version `ver` of the invite. Null if none is
     * saved.
     */
    async readPrivacyInviteLink(
      did: Did,
      groupId: string,
      ver: number,
      ownerAnon: string,
    ): Promise<string | null> {
      const key = keyOf(did, groupId);
      checkVersion(ver);
      checkOwner(ownerAnon);
      const saved = await inTurn(key, () => read(key, groupId));
      if (saved?.ver !== ver) return null;
      if (saved.ownerAnon !== ownerAnon.toLowerCase()) throw failure('saved owner mismatch');
      return saved.link;
    },

    async savePrivacyInviteLink(
      did: Did,
      groupId: string,
      ver: number,
      ownerAnon: string,
      link: string,
      isWanted = capturePrivacyInviteLinkWrite(did, groupId),
    ): Promise<void> {
      const key = keyOf(did, groupId);
      const checkWanted = () => {
        if (!isWanted()) throw failure('invitation write cancelled');
      };

      await inTurn(key, async () => {
        checkWanted();
        const next = checked({ ver, ownerAnon, link }, groupId);
        const saved = await read(key, groupId);
        checkWanted();
        if (saved && saved.ver >= ver) {
          if (isSame(saved, next)) return;
          throw failure('original invitation cannot be overwritten');
        }

        const text = JSON.stringify(next);
        await store.set(key, text);
        checkWanted();
        const written = await store.get(key);
        checkWanted();
        if (written !== text) throw failure('invitation write verification failed');
      });
    },

    async clearPrivacyInviteLink(did: Did, groupId: string): Promise<void> {
      const key = keyOf(did, groupId);
      clears.set(key, (clears.get(key) ?? 0) + 1);
      await inTurn(key, () => store.remove(key));
    },
  };
}

/**
 * Removes the entry in which earlier releases of the app stored the version number of a group's
 * invite.
 */
export const createPrivacyInviteVersionCleanup =
  (remove: SecretStore['remove']) =>
  (did: Did, groupId: string): Promise<void> =>
    remove(`priv-invitever.${didHex(did)}.${groupId}`);

function keyOf(did: Did, groupId: string): string {
  const owner = bodyOf(did);
  const group = groupId.toLowerCase();
  if (![owner, group].every((id) => /^[0-9a-f]{32}$/.test(id))) {
    throw failure('invalid account or group');
  }
  return `priv-invite-link.${owner}.${group}`;
}

const failure = (text: string): Error => new Error(`[privacy-invite-link] ${text}`);

const isSame = (a: SavedInvite, b: SavedInvite): boolean =>
  a.ver === b.ver && a.ownerAnon === b.ownerAnon && a.link === b.link;

function decodeSaved(text: string): SavedInvite {
  try {
    const { ver, ownerAnon, link } = Object(parseSecretJson(text));
    const isSaved = [typeof ver, typeof ownerAnon, typeof link].join() === 'number,string,string';
    if (isSaved) return { ver, ownerAnon, link };
  } catch {
    // Text that isn't JSON causes the error below, like a record with missing fields.
  }
  throw failure('malformed saved invitation');
}

function checkVersion(ver: number): void {
  if (!Number.isInteger(ver) || ver < 1 || ver > MAX_INVITE_VERSION)
    throw failure('invalid version');
}

function checkOwner(ownerAnon: string): void {
  if (!/^[0-9a-f]{64}$/i.test(ownerAnon)) throw failure('invalid owner');
}

/**
 * Fails if the invite is damaged or belongs to another group. Returns it in the form that is
 * stored.
 */
function checked({ ver, ownerAnon, link }: SavedInvite, groupId: string): SavedInvite {
  checkVersion(ver);
  checkOwner(ownerAnon);
  const owner = ownerAnon.toLowerCase();

  const invite = parsePrivacyInvite(link);
  const isOfGroup =
    invite?.gid === groupId.toLowerCase() && invite.ver === ver && invite.ownerAnon === owner;
  const isWhole =
    isOfGroup &&
    Number.isSafeInteger(invite.expiry) &&
    invite.expiry >= 0 &&
    /^[A-Za-z0-9+/]{86}==$/.test(invite.ownerSig);
  if (!isWhole) throw failure('invalid saved invitation');

  if (bytesToB64(b64ToBytes(invite.ownerSig)) !== invite.ownerSig) {
    throw failure('invalid invitation signature encoding');
  }
  if (!isSignedByOwner(invite)) throw failure('invalid invitation signature');
  return { ver, ownerAnon: owner, link };
}
