import { openDatabaseSync } from 'expo-sqlite';
import Storage from 'expo-sqlite/kv-store';

/** Stores unencrypted texts by key. Use `state/persist` for JSON values. */
export interface KeyValueStore {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, text: string): Promise<void>;
  removeItem(key: string): Promise<void>;
  removeItems(keys: string[]): Promise<void>;
  keys(): Promise<string[]>;
}

// By default the package's database waits for the disk several times at each write. This switches
// it to a faster mode that stays in the file. The connection must not be shared: as soon as it is
// released, Android closes it for the package, too. The package's own connection is opened first,
// because closing the only connection would rewrite the whole file.
Storage.getItemSync('');
const connection = openDatabaseSync('ExpoSQLiteStorage', { useNewConnection: true });
connection.execSync('PRAGMA journal_mode=WAL');
connection.closeSync();

const removeItem = async (key: string) => void (await Storage.removeItem(key));

export const keyValue: KeyValueStore = {
  getItem: (key) => Storage.getItem(key),
  setItem: (key, text) => Storage.setItem(key, text),
  removeItem,
  // `multiRemove` isn't used: it opens a second connection, which fails while the first one is
  // writing.
  removeItems: async (keys) => void (await Promise.all(keys.map(removeItem))),
  keys: () => Storage.getAllKeys(),
};
