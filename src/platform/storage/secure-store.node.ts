import { createNodeTexts } from './node-texts';
import type * as Phones from './secure-store';

const texts = createNodeTexts('secure-store');

/**
 * `true` as on Android. So tests in Node cover the separate storage that Android needs for secrets
 * that often change.
 */
export const writesAllEntries: typeof Phones.writesAllEntries = true;

/** Node has no key store, so the entries aren't encrypted. */
export const secureStore: typeof Phones.secureStore = {
  getItem: async (key, options) => texts.getItem(placeOf(key, options)),
  setItem: async (key, text, options) => texts.setItem(placeOf(key, options), text),
  removeItem: async (key, options) =>
    texts.removeItem(placeOf(key, { ...options, biometricPrompt: undefined })),
  canUseBiometrics: () => false,
};

function placeOf(key: string, options: Phones.SecureStoreOptions = {}): string {
  if (options.biometricPrompt !== undefined) throw new Error('Biometric check not available.');
  return `${options.service ?? ''}/${key}`;
}
