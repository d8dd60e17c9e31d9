import { openDatabaseSync } from 'expo-sqlite';
import Storage from 'expo-sqlite/kv-store';

/** Texts by key, not encrypted. What is kept as JSON goes through `state/persist`. */
export interface KeyValueStore {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, text: string): Promise<void>;
  removeItem(key: string): Promise<void>;
  removeItems(keys: string[]): Promise<void>;
  keys(): Promise<string[]>;
}

// The package leaves its file in a mode that waits for the disk several times a write. It is changed on
// a connection of its own: Android shuts a shared one for the package too, as soon as this one is
// forgotten. The package's comes first, as closing the only one would write the whole file anew.
Storage.getItemSync('');
const connection = openDatabaseSync('ExpoSQLiteStorage', { useNewConnection: true });
connection.execSync('PRAGMA journal_mode=WAL');
connection.closeSync();

const removeItem = async (key: string) => void (await Storage.removeItem(key));

export const keyValue: KeyValueStore = {
  getItem: (key) => Storage.getItem(key),
  setItem: (key, text) => Storage.setItem(key, text),
  removeItem,
  // Not `multiRemove`: its second connection fails while the first one writes.
  removeItems: async (keys) => void (await Promise.all(keys.map(removeItem))),
  keys: () => Storage.getAllKeys(),
};
