import { secureGet, secureRemove, secureSet } from '@/state/persist';

export interface SecretStore {
  get(key: string): Promise<string | null>;
  set(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
}

/** Where this device keeps the keys of its groups. */
export const secretStore: SecretStore = {
  get: secureGet,
  set: secureSet,
  remove: secureRemove,
};
