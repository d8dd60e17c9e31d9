import { secureGet, secureRemove, secureSet } from '@/state/persist';

export interface SecretStore {
  get(key: string): Promise<string | null>;
  set(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
}

/** Where this device keeps the keys of its groups. */
export const secretStore: SecretStore = {
  // `secureGet` is looked up only when it is called, because its module is part of an import cycle.
  get: (key) => secureGet(key),
  set: (key, text) => secureSet(key, text),
  remove: (key) => secureRemove(key),
};
