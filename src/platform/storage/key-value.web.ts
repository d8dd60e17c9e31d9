import { del, delMany, get, keys, set } from 'idb-keyval';
import { createStore } from './create-store.web';
import type * as Phones from './key-value';

const store = createStore('key-value', 'texts');

export const keyValue: typeof Phones.keyValue = {
  getItem: async (key) => (await get<string>(key, store)) ?? null,
  setItem: (key, text) => set(key, text, store),
  removeItem: (key) => del(key, store),
  removeItems: (all) => delMany(all, store),
  keys: () => keys<string>(store),
};
