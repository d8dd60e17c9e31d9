import type { KeyValueStore } from '@/platform/storage/key-value';

/** Stores values as JSON. Texts that aren't valid JSON are returned unchanged. */
export interface WalletKitStorage {
  getKeys(): Promise<string[]>;
  getEntries<T = unknown>(): Promise<[key: string, value: T][]>;
  getItem<T = unknown>(key: string): Promise<T | undefined>;
  setItem(key: string, value: unknown): Promise<void>;
  removeItem(key: string): Promise<void>;
}

/** `getKeys` and `getEntries` return everything in the store, not only the wallet kit's entries. */
export function createWalletKitStorage(store: KeyValueStore): WalletKitStorage {
  async function getItem<T>(key: string): Promise<T | undefined> {
    const text = await store.getItem(key);
    return text === null ? undefined : (parse(text) as T);
  }

  return {
    getKeys: () => store.keys(),
    async getEntries<T>() {
      const keys = await store.keys();
      const entry = async (key: string): Promise<[string, T]> => [
        key,
        parse((await store.getItem(key)) ?? '') as T,
      ];
      return Promise.all(keys.map(entry));
    },
    getItem,
    setItem: (key, value) => store.setItem(key, JSON.stringify(value) ?? 'null'),
    removeItem: (key) => store.removeItem(key),
  };
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
