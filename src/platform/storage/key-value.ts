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

// Switches the database of `Storage` to a mode with faster writes, which the file remembers. This
// needs a second connection: Android would close a shared one for `Storage` too, as soon as this
// module's object is garbage-collected. `Storage` opens its own connection first, because closing
// the only one takes longer: SQLite then moves all recent changes into the main file.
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
