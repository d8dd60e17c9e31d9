import { secureGet, secureRemove, secureSet } from '@/state/persist';
import { createRemarkKey } from './create-remark-key';

export const { storeRemarkPdk, cacheRemarkPdk, loadRemarkPdk, clearRemarkPdk } = createRemarkKey({
  // These functions are looked up only when they are used, because `persist` is part of an import
  // cycle.
  get: (key) => secureGet(key),
  set: (key, text) => secureSet(key, text),
  remove: (key) => secureRemove(key),
});
