import { readPatiently } from '@/lib/read-patiently';
import type { KeyValueStore } from '@/platform/storage/key-value';

export interface StringStore {
  getString(key: string): Promise<string | null>;
  setString(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
  keysWithPrefix(prefix: string): Promise<string[]>;
  removeMany(keys: string[]): Promise<void>;
}

export function createMobilePreferences(store: KeyValueStore): StringStore {
  return {
    getString: (key) => readPatiently(() => store.getItem(key)),
    setString: (key, text) => store.setItem(key, text),
    remove: (key) => store.removeItem(key),
    async keysWithPrefix(prefix) {
      const keys = await readPatiently(() => store.keys());
      return keys.filter((key) => key.startsWith(prefix));
    },
    async removeMany(keys) {
      if (keys.length > 0) await store.removeItems(keys);
    },
  };
}
