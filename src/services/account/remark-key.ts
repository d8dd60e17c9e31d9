import { secureGet, secureRemove, secureSet } from '@/state/persist';
import { createRemarkKey } from './create-remark-key';

export const { storeRemarkPdk, cacheRemarkPdk, loadRemarkPdk, clearRemarkPdk } = createRemarkKey({
  // Looked up when called: `persist` belongs to a load cycle.
  get: (key) => secureGet(key),
  set: (key, text) => secureSet(key, text),
  remove: (key) => secureRemove(key),
});
