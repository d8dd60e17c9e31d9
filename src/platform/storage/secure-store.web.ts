import { del, get, promisifyRequest, set } from 'idb-keyval';
import { logFailure } from '@/lib/errors';
import { createStore } from './create-store.web';
import type * as Phones from './secure-store';

const KEY = 'key';
const store = createStore('secure-store', 'sealed');

interface Sealed {
  iv: Uint8Array<ArrayBuffer>;
  content: ArrayBuffer;
}

export const writesAllEntries: typeof Phones.writesAllEntries = false;

/** `null` on pages without https, except localhost: browsers offer no cryptography there. */
export const secureStore: typeof Phones.secureStore = globalThis.crypto?.subtle
  ? { getItem, setItem, removeItem, canUseBiometrics: () => false }
  : null;

async function getItem(key: string, options?: Phones.SecureStoreOptions): Promise<string | null> {
  const place = placeOf(key, options);
  const sealed = await get<Sealed>(place, store);
  if (!sealed) return null;
  const bytes = await crypto.subtle.decrypt(
    cipher(place, sealed.iv),
    await sealingKey(),
    sealed.content,
  );
  return new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes);
}

async function setItem(key: string, text: string, options?: Phones.SecureStoreOptions) {
  const place = placeOf(key, options);
  const iv = crypto.getRandomValues(new Uint8Array(12));
  const content = await crypto.subtle.encrypt(
    cipher(place, iv),
    await sealingKey(),
    new TextEncoder().encode(text),
  );
  await set(place, { iv, content } satisfies Sealed, store);
}

async function removeItem(key: string, options?: Phones.SecureStoreOptions) {
  await del(placeOf(key, { ...options, biometricPrompt: undefined }), store);
}

function placeOf(key: string, options: Phones.SecureStoreOptions = {}): string[] {
  if (options.biometricPrompt !== undefined) throw new Error('Biometric check not available.');
  return [options.service ?? '', key];
}

/**
 * Binds an encrypted text to `place`, the name of its entry. Moved to another entry, it can't be
 * decrypted.
 */
const cipher = (place: string[], iv: Uint8Array<ArrayBuffer>): AesGcmParams => ({
  name: 'AES-GCM',
  iv,
  additionalData: new TextEncoder().encode(JSON.stringify(place)),
});

let key: Promise<CryptoKey> | undefined;

function sealingKey(): Promise<CryptoKey> {
  key ??= loadKey().catch((error) => {
    key = undefined;
    throw error;
  });
  return key;
}

/**
 * Loads the encryption key, or creates it at the first use. Scripts can use it, but not read it. If
 * two tabs create one at the same time, the first one is kept.
 */
async function loadKey(): Promise<CryptoKey> {
  const kept = await get<CryptoKey>(KEY, store);
  if (kept) return kept;
  const fresh = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
    'encrypt',
    'decrypt',
  ]);
  // Unlike `set`, this fails if there is a key.
  await store('readwrite', (entries) => promisifyRequest(entries.add(fresh, KEY))).catch(
    logFailure('[secure-store] key not added:'),
  );
  const first = await get<CryptoKey>(KEY, store);
  if (!first) throw new Error('The browser keeps no key.');
  return first;
}
