import { readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { hasCode } from '@/lib/errors';
import type { KeyValueStore } from './key-value';
import { nodeFolder } from './node-folder';

const ENDING = '.txt';

/** Texts by key for the Node variants: a file each, written whole or not at all. */
export function createNodeTexts(folderName: string): KeyValueStore {
  const folder = () => nodeFolder(folderName);
  const fileOf = (key: string) => join(folder(), encodeURIComponent(key) + ENDING);
  const removeItem = async (key: string) => rmSync(fileOf(key), { force: true });

  return {
    async getItem(key) {
      try {
        return readFileSync(fileOf(key), 'utf8');
      } catch (error) {
        if (hasCode(error, 'ENOENT')) return null;
        throw error;
      }
    },

    async setItem(key, text) {
      const file = fileOf(key);
      writeFileSync(`${file}.new`, text, { mode: 0o600 });
      renameSync(`${file}.new`, file);
    },

    removeItem,
    removeItems: async (keys) => void (await Promise.all(keys.map(removeItem))),

    keys: async () =>
      readdirSync(folder())
        .filter((name) => name.endsWith(ENDING))
        .map((name) => decodeURIComponent(name.slice(0, -ENDING.length))),
  };
}
