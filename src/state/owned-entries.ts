import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import type { StringStore } from './mobile-preferences';

const SECRET = 'secret.';
/** Shorter runs of digits are parts of words. */
const OWNER = /[0-9a-f]{16,}/i;

interface SecretStore {
  set(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
}

/**
 * Lets everything go that was kept for an identity, or for one of its devices. An entry belongs to
 * whom its name names first:
 *
 *     contacts.unsent.v1.<identity>      dr.session.v1.<device>.<peer>.<device of the peer>
 *
 * Phones can't tell which secrets they keep, so the names of these stand among the plain texts too.
 */
export function createOwnedEntries(texts: StringStore, secrets: SecretStore) {
  let noted: Promise<Set<string>> | undefined;
  /** A secret that is stored while it is being removed would stay without its name, and never be found. */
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
        // First, so that no secret is there without its name.
        await note(SECRET + key).catch(failed);
        await secrets.set(key, text);
      }),

    removeSecret,

    /** Secrets outlive the app on iPhones. This one was stored since it was installed. */
    isOfThisInstallation: async (key: string): Promise<boolean> =>
      (await texts.getString(SECRET + key)) !== null,

    /** Takes the hex digits by which the owner goes in the names. Fails once all else is gone. */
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
