import { vi } from 'vitest';
import type { SecretStore } from './secret-store';

/** A secure store in memory. `entries` is its content. */
export function memorySecrets() {
  const entries = new Map<string, string>();
  const store = {
    get: vi.fn<SecretStore['get']>(async (key) => entries.get(key) ?? null),
    set: vi.fn<SecretStore['set']>(async (key, text) => void entries.set(key, text)),
    remove: vi.fn<SecretStore['remove']>(async (key) => void entries.delete(key)),
  };
  return { store, entries };
}
