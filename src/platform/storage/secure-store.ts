import type * as Package from 'expo-secure-store';
import { Platform } from 'react-native';
import { logFailure } from '@/lib/errors';

export interface SecureStoreOptions {
  /** Entries of different services are separate. */
  service?: string;
  /** "afterFirstUnlock" (default) can also be read while the phone is locked again. */
  accessible?: 'whenUnlocked' | 'afterFirstUnlock';
  /** Protects the entry: this text stands in the biometric check before each reading and writing. */
  biometricPrompt?: string;
}

/**
 * Texts of any length, never part of a backup. Where the phone's lock stands in the way, the
 * failure's message holds "User interaction is not allowed". After a biometric check it holds
 * "cancel", "not enrolled" or "not available".
 */
export interface SecureStore {
  getItem(key: string, options?: SecureStoreOptions): Promise<string | null>;
  setItem(key: string, text: string, options?: SecureStoreOptions): Promise<void>;
  removeItem(key: string, options?: SecureStoreOptions): Promise<void>;
  /** Whether entries can have a `biometricPrompt`. In the browser never. */
  canUseBiometrics(): boolean;
}

/** Whether each change writes all entries anew. */
export const writesAllEntries = Platform.OS === 'android';

/** `null` where it can't be loaded. Secrets must then not be kept at all. */
export const secureStore: SecureStore | null = loadStore();

function loadStore(): SecureStore | null {
  try {
    // `require`, because a missing native module fails while it loads.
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
   * On Android the package doesn't look whether an entry has reached the disk, only whether a deletion
   * has, and with it all before. Without anything to delete it writes nothing.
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

/** Android words some failures of the biometric check in its own way. */
function failInContractWords(error: Error): never {
  if (/no biometrics.* enrolled/i.test(error.message))
    throw new Error('not enrolled', { cause: error });
  if (/no hardware|hardware (not|un)|unsupported/i.test(error.message))
    throw new Error('not available', { cause: error });
  throw error;
}
