import { join } from 'node:path';
import SqliteFile from 'better-sqlite3-multiple-ciphers';
import type { KeyValueStore } from './key-value';
import { nodeFolder } from './node-folder';

/**
 * Stores texts by key when the app runs in Node. If `MESSENGER_DATA` names a folder, they remain
 * even if the process is killed.
 */
export function createNodeTexts(folderName: string): KeyValueStore {
  let opened: ReturnType<typeof openTexts> | undefined;
  const texts = () => {
    opened ??= openTexts(join(nodeFolder(folderName), 'texts.db'));
    return opened;
  };
  const removeItem = async (key: string) => void texts().remove.run(key);

  return {
    getItem: async (key) => (texts().find.get(key) as string | undefined) ?? null,
    setItem: async (key, text) => void texts().set.run(key, text),
    removeItem,
    removeItems: async (keys) => void (await Promise.all(keys.map(removeItem))),
    keys: async () => texts().keys.all() as string[],
  };
}

function openTexts(path: string) {
  const file = new SqliteFile(path);
  // Writes don't wait for the disk. Data could only be lost if the machine itself crashed.
  file.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = OFF;
    CREATE TABLE IF NOT EXISTS texts (key TEXT PRIMARY KEY, text TEXT NOT NULL) WITHOUT ROWID`);
  return {
    find: file.prepare('SELECT text FROM texts WHERE key = ?').pluck(),
    set: file.prepare('REPLACE INTO texts VALUES (?, ?)'),
    remove: file.prepare('DELETE FROM texts WHERE key = ?'),
    keys: file.prepare('SELECT key FROM texts').pluck(),
  };
}
