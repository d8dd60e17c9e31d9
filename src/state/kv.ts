import type { StringStore } from './mobile-preferences';

export function createKv(store: StringStore) {
  return {
    /** Fails with a `SyntaxError` if the stored text isn't valid JSON. */
    async get(key: string): Promise<unknown> {
      const text = await store.getString(key);
      return text ? JSON.parse(text) : null;
    },

    set: (key: string, value: unknown) => store.setString(key, JSON.stringify(value ?? null)),
    remove: (key: string) => store.remove(key),
    keysWithPrefix: (prefix: string) => store.keysWithPrefix(prefix),
    removeMany: (keys: string[]) => store.removeMany(keys),
  };
}
