import { secureGet, secureRemove, secureSet } from '@/state/persist';
import { createRemarkKey } from './create-remark-key';

export const { storeRemarkPdk, cacheRemarkPdk, loadRemarkPdk, clearRemarkPdk } = createRemarkKey({
  get: secureGet,
  set: secureSet,
  remove: secureRemove,
});
