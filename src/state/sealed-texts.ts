import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { logFailure, messageOf } from '@/lib/errors';
import { fromBase64, toBase64 } from '@/platform/base64';
import { primitives } from '@/platform/primitives';
import type { StringStore } from './mobile-preferences';
import type { SecureStorage } from './mobile-secure-storage';

const SEALED = 'sealed.';
const KEY = 'sealing.key.v1';
/** Where earlier versions of the app have stored a copy of the key. */
const FORMER_COPY = 'sealing.key.copy.v1';
const NONCE_BYTES = 24;

/**
 * Stores secrets that change with each message. They are encrypted and kept in `texts`, because
 * some secure stores write all their entries with each change. Only the encryption key is in the
 * secure store. Secrets that earlier versions put there move when they change, because moving all
 * at once would be slow.
 */
export function createSealedTexts(
  texts: StringStore,
  secrets: Pick<SecureStorage, 'get' | 'remove'>,
  /** Keeps the encryption key. */
  vitalSecrets: Pick<SecureStorage, 'get' | 'set'>,
): Pick<SecureStorage, 'get' | 'set' | 'remove'> {
  /** The names of secrets whose old copy in the secure store has been removed. */
  const moved = new Set<string>();
  let key: Promise<Uint8Array> | undefined;

  function sealingKey(): Promise<Uint8Array> {
    key ??= loadKey().catch((error) => {
      key = undefined;
      return failAsLocked(error);
    });
    return key;
  }

  async function loadKey(): Promise<Uint8Array> {
    const kept = await vitalSecrets.get(KEY);
    if (kept !== null) return hexToBytes(kept);
    const key = (await secrets.get(FORMER_COPY)) ?? bytesToHex(primitives.randomBytes(32));
    await vitalSecrets.set(KEY, key);
    return hexToBytes(key);
  }

  async function leaveFormerPlace(name: string): Promise<void> {
    if (moved.has(name)) return;
    // Earlier versions of the app kept the secret called `name` in the secure store. It is removed
    // there without being read, because the phone may be unable to decrypt it.
    await secrets.remove(name);
    moved.add(name);
  }

  return {
    async get(name) {
      const sealed = await texts.getString(SEALED + name).catch(failAsLocked);
      if (sealed === null) return secrets.get(name);
      const options = { key: await sealingKey(), associatedData: utf8ToBytes(name) };
      try {
        const bytes = fromBase64(sealed);
        const nonce = bytes.subarray(0, NONCE_BYTES);
        const sealedText = bytes.subarray(NONCE_BYTES);
        const opened = primitives.xchacha20poly1305.open(sealedText, { ...options, nonce });
        return new TextDecoder().decode(opened);
      } catch (error) {
        // The key that encrypted this text is lost, as on a phone that was set up from another one.
        logFailure('[persist] 密封条目打不开,按没有处理:')(error);
        return null;
      }
    },

    async set(name, text) {
      const nonce = primitives.randomBytes(NONCE_BYTES);
      const options = { key: await sealingKey(), nonce, associatedData: utf8ToBytes(name) };
      const sealed = primitives.xchacha20poly1305.seal(utf8ToBytes(text), options);
      await texts.setString(SEALED + name, toBase64(concatBytes(nonce, sealed)));
      // A failure here is only logged. The old copy in the secure store is no longer read, and the
      // next change tries again to remove it.
      await leaveFormerPlace(name).catch(logFailure('[persist] 旧安全条目未删:'));
    },

    /**
     * First removes the copy that an earlier version of the app may have left in the secure store.
     * Once the encrypted text is gone, `get` would return that copy.
     */
    async remove(name) {
      await leaveFormerPlace(name);
      await texts.remove(SEALED + name);
    },
  };
}

/**
 * Reports a failure to read a text or its key as if the phone were locked, so that callers wait. If
 * they thought the texts were lost, they would replace them.
 */
function failAsLocked(error: unknown): never {
  throw new Error(`User interaction is not allowed: ${messageOf(error)}`, { cause: error });
}
