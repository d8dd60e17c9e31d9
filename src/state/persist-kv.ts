import { keyValue } from '@/platform/storage/key-value';
import { createKv } from './kv';
import { createMobilePreferences } from './mobile-preferences';

export const preferences = createMobilePreferences(keyValue);

export const {
  get: kvGet,
  set: kvSet,
  remove: kvRemove,
  keysWithPrefix: kvKeysWithPrefix,
  removeMany: kvRemoveMany,
} = createKv(preferences);
