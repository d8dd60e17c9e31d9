import Storage from 'expo-sqlite/kv-store';

/** Texts by key, not encrypted. What is kept as JSON goes through `state/persist`. */
export interface KeyValueStore {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, text: string): Promise<void>;
  removeItem(key: string): Promise<void>;
  removeItems(keys: string[]): Promise<void>;
  keys(): Promise<string[]>;
}

export const keyValue: KeyValueStore = {
  getItem: (key) => Storage.getItem(key),
  setItem: (key, text) => Storage.setItem(key, text),
  removeItem: async (key) => void (await Storage.removeItem(key)),
  removeItems: (keys) => Storage.multiRemove(keys),
  keys: () => Storage.getAllKeys(),
};
