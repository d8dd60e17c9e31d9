import { secureGet, secureRemove, secureSet } from '@/state/persist';

export interface SecretStore {
  get(key: string): Promise<string | null>;
  set(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
}

/** Where this device keeps the keys of its groups. */
export const secretStore: SecretStore = {
  // Wrapped in a function, because an import cycle may load that module later.
  get: (key) => secureGet(key),
  set: (key, text) => secureSet(key, text),
  remove: (key) => secureRemove(key),
};
