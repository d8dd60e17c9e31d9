import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { logFailure, messageOf } from '@/lib/errors';
import { fromBase64, toBase64 } from '@/platform/base64';
import { primitives } from '@/platform/primitives';
import type { StringStore } from './mobile-preferences';
import type { SecureStorage } from './mobile-secure-storage';

const SEALED = 'sealed.';
const KEY = 'sealing.key.v1';
/** Phones drop a secret that their key store once fails to open. */
const COPY = 'sealing.key.copy.v1';
const NONCE_BYTES = 24;

/**
 * Secrets that change with each message, sealed among the plain texts. For where the secure store
 * writes all that it has with each change, so of these it keeps only the key. Those that earlier
 * versions have put there move when they change: moving all at once would be just as slow.
 */
export function createSealedTexts(
  texts: StringStore,
  secrets: Pick<SecureStorage, 'get' | 'set' | 'remove'>,
): Pick<SecureStorage, 'get' | 'set' | 'remove'> {
  /** Those that the secure store has no more. */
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
    const kept = await secrets.get(KEY);
    if (kept !== null) return hexToBytes(kept);
    const key = (await secrets.get(COPY)) ?? bytesToHex(primitives.randomBytes(32));
    for (const name of [COPY, KEY]) await secrets.set(name, key);
    return hexToBytes(key);
  }

  async function leaveFormerPlace(name: string): Promise<void> {
    if (moved.has(name)) return;
    // Unread: one that can't be opened has to go too.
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
        // Its key is gone for good, as on a phone that was set up from another one.
        logFailure('[persist] 密封条目打不开,按没有处理:')(error);
        return null;
      }
    },

    async set(name, text) {
      const nonce = primitives.randomBytes(NONCE_BYTES);
      const options = { key: await sealingKey(), nonce, associatedData: utf8ToBytes(name) };
      const sealed = primitives.xchacha20poly1305.seal(utf8ToBytes(text), options);
      await texts.setString(SEALED + name, toBase64(concatBytes(nonce, sealed)));
      // From here on the former entry is never read, so it may as well go with the next change.
      await leaveFormerPlace(name).catch(logFailure('[persist] 旧安全条目未删:'));
    },

    /** The former entry first: alone, it would be back. */
    async remove(name) {
      await leaveFormerPlace(name);
      await texts.remove(SEALED + name);
    },
  };
}

/** Callers wait, as for a locked phone. Taken for lost, the texts would be replaced. */
function failAsLocked(error: unknown): never {
  throw new Error(`User interaction is not allowed: ${messageOf(error)}`, { cause: error });
}
