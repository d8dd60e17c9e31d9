import { limitTime } from '@/lib/limit-time';
import { readPatiently } from '@/lib/read-patiently';
import type { SecureStore, SecureStoreOptions } from '@/platform/storage/secure-store';
import { SECURE_STORAGE_UNAVAILABLE, SecureStorageUnavailableError } from './persist-common';

export const LEGACY_SECURE_READ_TIMEOUT_MS = 1000;

/**
 * Options of the secure store with which entries are stored now. Entries that an older version has
 * stored with the default options are moved when they are read.
 */
export type SecureMigration = Required<Pick<SecureStoreOptions, 'service' | 'accessible'>>;

export interface SecureStoragePorts {
  store: SecureStore | null;
  migration?: SecureMigration;
  /** Called with the milliseconds that the first access of the process took, and each read. */
  hooks?: { onFirstAccess?(ms: number): void; onRead?(ms: number): void };
}

export type SecureStorage = ReturnType<typeof createMobileSecureStorage>;

export function createMobileSecureStorage({ store, migration, hooks }: SecureStoragePorts) {
  /**
   * Keys of entries that are no longer where older versions of the app stored them, so nobody needs
   * to look there again.
   */
  const migrated = new Set<string>();
  let accessed = false;

  async function get(key: string): Promise<string | null> {
    const available = requireStore('get', key);
    const start = Date.now();
    try {
      return await timeFirstAccess(() => read(available, key));
    } finally {
      hooks?.onRead?.(Date.now() - start);
    }
  }

  async function set(key: string, text: string): Promise<void> {
    const available = requireStore('set', key);
    await timeFirstAccess(() => available.setItem(key, text, migration));
    if (!migration) return;
    await available.removeItem(key).catch(() => {});
    migrated.add(key);
  }

  async function remove(key: string): Promise<void> {
    const available = requireStore('remove', key);
    if (migration) await available.removeItem(key, migration);
    await available.removeItem(key);
  }

  async function read(available: SecureStore, key: string): Promise<string | null> {
    const text = await readPatiently(() => available.getItem(key, migration));
    if (text !== null || !migration || migrated.has(key)) return text;

    const old = await limitTime(available.getItem(key), LEGACY_SECURE_READ_TIMEOUT_MS, lockedError);
    if (old !== null) {
      await available.setItem(key, old, migration);
      if ((await available.getItem(key, migration)) !== old) {
        console.warn('[persist] 迁移核对不一致,保留旧条目:', shown(key));
        return old;
      }
      await available.removeItem(key);
    }
    migrated.add(key);
    return old;
  }

  function requireStore(operation: 'get' | 'set' | 'remove', key: string): SecureStore {
    if (store) return store;
    console.warn(`[secure-storage] ${SECURE_STORAGE_UNAVAILABLE}: ${operation} ${shown(key)}`);
    throw new SecureStorageUnavailableError(operation);
  }

  async function timeFirstAccess<T>(operation: () => Promise<T>): Promise<T> {
    if (accessed) return operation();
    accessed = true;
    const start = Date.now();
    try {
      return await operation();
    } finally {
      hooks?.onFirstAccess?.(Date.now() - start);
    }
  }

  return { get, set, remove, resetMigrationMemo: () => migrated.clear() };
}

const shown = (key: string) => key.slice(0, 24);

/** Reads may hang while the phone is locked. By this text, callers know to try again later. */
const lockedError = () =>
  new Error('User interaction is not allowed: legacy Keychain read timed out');
