import type * as Package from 'expo-secure-store';
import { Platform } from 'react-native';
import { logFailure } from '@/lib/errors';

export interface SecureStoreOptions {
  /** A separate set of entries. The same key can have an entry in each service. */
  service?: string;
  /**
   * With "afterFirstUnlock" (the default) the entry can be read while the phone is locked, once it
   * has been unlocked after a restart.
   */
  accessible?: 'whenUnlocked' | 'afterFirstUnlock';
  /**
   * Protects the entry by a biometric check, which shows this text. It takes place at each reading
   * and writing, but on iPhones not when the entry is created.
   */
  biometricPrompt?: string;
}

/**
 * Stores texts of any length, which are never part of a backup. If an entry can't be used because
 * the phone is locked, the error's message contains "User interaction is not allowed". If a
 * biometric check is cancelled or impossible, it contains "cancel", "not enrolled" or "not
 * available".
 */
export interface SecureStore {
  getItem(key: string, options?: SecureStoreOptions): Promise<string | null>;
  setItem(key: string, text: string, options?: SecureStoreOptions): Promise<void>;
  removeItem(key: string, options?: SecureStoreOptions): Promise<void>;
  /** Whether entries can have a `biometricPrompt`. Always `false` in the browser. */
  canUseBiometrics(): boolean;
}

/**
 * Whether the secure store rewrites all its entries with each change, as Android's does. Entries
 * that often change are then better stored elsewhere. Android's also deletes an entry if it fails
 * while reading it.
 */
export const writesAllEntries = Platform.OS === 'android';

/** `null` if `expo-secure-store` can't be loaded. Secrets must then not be stored at all. */
export const secureStore: SecureStore | null = loadStore();

function loadStore(): SecureStore | null {
  try {
    // An `import` of a missing native module would throw outside of this `try`.
    return createStore(require('expo-secure-store'));
  } catch (error) {
    logFailure('[persist] expo-secure-store 加载失败,安全存储不可用:')(error);
    return null;
  }
}

function createStore(store: typeof Package): SecureStore {
  const toPackage = ({
    service,
    accessible,
    biometricPrompt,
  }: SecureStoreOptions = {}): Package.SecureStoreOptions => ({
    keychainService: service,
    keychainAccessible:
      accessible === 'whenUnlocked'
        ? store.WHEN_UNLOCKED_THIS_DEVICE_ONLY
        : store.AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY,
    requireAuthentication: biometricPrompt !== undefined,
    authenticationPrompt: biometricPrompt,
  });

  /**
   * On Android `expo-secure-store` doesn't check whether a new entry has reached the disk. It does
   * check this for a deletion, which also covers earlier writes. So each write is followed by the
   * deletion of an entry that never exists.
   */
  async function setItem(key: string, text: string, options?: SecureStoreOptions): Promise<void> {
    await store.setItemAsync(key, text, toPackage(options)).catch(failInContractWords);
    if (writesAllEntries) await store.deleteItemAsync('never.stored');
  }

  return {
    getItem: (key, options) =>
      store.getItemAsync(key, toPackage(options)).catch(failInContractWords),
    setItem,
    removeItem: (key, options) => store.deleteItemAsync(key, toPackage(options)),
    canUseBiometrics: () => store.canUseBiometricAuthentication(),
  };
}

/**
 * Gives errors of the biometric check the messages that `SecureStore` promises. Android words some
 * of them differently.
 */
function failInContractWords(error: Error): never {
  if (/no biometrics.* enrolled/i.test(error.message))
    throw new Error('not enrolled', { cause: error });
  if (/no hardware|hardware (not|un)|unsupported/i.test(error.message))
    throw new Error('not available', { cause: error });
  throw error;
}
