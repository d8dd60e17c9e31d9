import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import type { StringStore } from './mobile-preferences';

const SECRET = 'secret.';
/**
 * Finds the identity or device to which a stored entry belongs, in the entry's name. Shorter runs
 * of hex digits may be parts of words.
 */
const OWNER = /[0-9a-f]{16,}/i;

interface SecretStore {
  set(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
}

/**
 * Finds and removes all entries of an identity or of one of its devices. An entry belongs to the
 * first identity or device in its name:
 *
 *     contacts.unsent.v1.<identity>      dr.session.v1.<device>.<peer>.<device of the peer>
 *
 * Phones can't list their secrets, so the names of secrets are also kept among the plain texts.
 */
export function createOwnedEntries(texts: StringStore, secrets: SecretStore) {
  let noted: Promise<Set<string>> | undefined;
  /**
   * Runs changes of one secret in turn. If a secret were stored and removed at the same time, its
   * name could be missing in the list, and the secret would never be found.
   */
  const inTurn = createKeyedQueue();
  const failed = logFailure('[persist] 密钥名单更新失败:');

  function notedNames(): Promise<Set<string>> {
    noted ??= texts.keysWithPrefix(SECRET).then(
      (names) => new Set(names),
      (error) => {
        noted = undefined;
        throw error;
      },
    );
    return noted;
  }

  async function note(name: string): Promise<void> {
    const names = await notedNames();
    if (names.has(name)) return;
    await texts.setString(name, '');
    names.add(name);
  }

  async function forget(name: string): Promise<void> {
    if ((await notedNames()).delete(name)) await texts.remove(name);
  }

  const removeSecret = (key: string): Promise<void> =>
    inTurn(key, async () => {
      await secrets.remove(key);
      await forget(SECRET + key).catch(failed);
    });

  return {
    setSecret: (key: string, text: string): Promise<void> =>
      inTurn(key, async () => {
        // The name is stored first, because phones can't list their secrets. Without its name, a
        // secret could never be found and removed.
        await note(SECRET + key).catch(failed);
        await secrets.set(key, text);
      }),

    removeSecret,

    /**
     * Whether the secret was stored by the current installation of the app. On iPhones, secrets
     * remain when the app is deleted.
     */
    isOfThisInstallation: async (key: string): Promise<boolean> =>
      (await texts.getString(SECRET + key)) !== null,

    /**
     * Removes all entries of an owner: the hex part of an identity's DID, a device id, or the
     * beginning of a device's identity key. If an entry can't be removed, the others still are, and
     * the promise rejects at the end.
     */
    async removeOwned(owner: string): Promise<void> {
      const isOwn = (name: string) => OWNER.exec(name)?.[0].toLowerCase() === owner;
      const own = owner ? (await texts.keysWithPrefix('')).filter(isOwn) : [];
      const isSecret = (name: string) => name.startsWith(SECRET);
      const removals = [
        texts.removeMany(own.filter((name) => !isSecret(name))),
        ...own.filter(isSecret).map((name) => removeSecret(name.slice(SECRET.length))),
      ];
      await Promise.allSettled(removals);
      await Promise.all(removals);
    },
  };
}
