import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { primitives } from '@/platform/primitives';
import type { SecureStore, SecureStoreOptions } from '@/platform/storage/secure-store';
import type { StringStore } from './mobile-preferences';
import type { SecureStorage } from './mobile-secure-storage';

const COPY = 'copy.';
/** Begins the names of plain texts that hold a short digest of the text that was copied last. */
const COPIED = 'copied.';

type Secrets = Pick<SecureStorage, 'get' | 'set' | 'remove'>;

interface CopiedSecretsPorts {
  texts: StringStore;
  secrets: Secrets;
  /** Whether the app has stored a secret and not removed it. */
  isStored(name: string): Promise<boolean>;
  /** Fails while the key store does. */
  checkKeyStore(): Promise<void>;
}

/**
 * Keeps a copy of each secret. If Android's key store fails while a secret is read,
 * `expo-secure-store` takes it for one that can never be decrypted again, and deletes it.
 */
export function createCopiedSecrets(ports: CopiedSecretsPorts): Secrets {
  const { texts, secrets } = ports;
  const inTurn = createKeyedQueue();
  /** The names of secrets that this process has changed, or whose copy it has looked after. */
  const seen = new Set<string>();

  /** Runs beside the caller's work, because nobody has to wait for a copy. */
  function copyLater(name: string, text: string, storing = Promise.resolve()): void {
    seen.add(name);
    inTurn(name, async () => {
      await storing;
      const digest = digestOf(text);
      if ((await texts.getString(COPIED + name)) === digest) return;
      await secrets.set(COPY + name, text);
      await texts.setString(COPIED + name, digest);
    }).catch(logFailure('[persist] secret not copied:'));
  }

  async function restore(name: string): Promise<string | null> {
    if (!(await ports.isStored(name))) return null;
    // While the key store still fails, reading the copy would delete that, too.
    await ports.checkKeyStore();
    const text = await secrets.get(COPY + name);
    if (text === null) await texts.remove(COPIED + name);
    else await secrets.set(name, text).catch(logFailure('[persist] secret not restored:'));
    return text;
  }

  return {
    async get(name) {
      const text = await secrets.get(name);
      if (text === null) return inTurn(name, () => restore(name));
      // An earlier version of the app has stored no copy, and the app may have ended before it could
      // copy the last change.
      if (!seen.has(name)) copyLater(name, text);
      return text;
    },

    set(name, text) {
      const storing = inTurn(name, () => secrets.set(name, text));
      copyLater(name, text, storing);
      return storing;
    },

    remove(name) {
      seen.add(name);
      return inTurn(name, async () => {
        await texts.remove(COPIED + name);
        for (const each of [COPY + name, name]) await secrets.remove(each);
      });
    },
  };
}

/**
 * Gives each copy a service of its own, because Android encrypts each service's secrets with a key
 * of its own. If the key store fails while a secret is written, `expo-secure-store` makes a new key
 * for its service, and can't decrypt the others any more. The service's name is a digest, because
 * Android keeps it when the identity that the copy's name contains is removed.
 */
export function withCopiesApart(store: SecureStore): SecureStore {
  const placeOf = (name: string, options?: SecureStoreOptions) =>
    name.startsWith(COPY) ? { ...options, service: digestOf(name) } : options;
  return {
    ...store,
    getItem: (name, options) => store.getItem(name, placeOf(name, options)),
    setItem: (name, text, options) => store.setItem(name, text, placeOf(name, options)),
    removeItem: (name, options) => store.removeItem(name, placeOf(name, options)),
  };
}

/** Too short to tell anything about the text, but nearly always different for another one. */
const digestOf = (text: string): string =>
  bytesToHex(primitives.sha256(utf8ToBytes(text)).subarray(0, 4));
