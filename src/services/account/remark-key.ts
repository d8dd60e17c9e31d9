import { vitalSecrets } from '@/state/persist';
import { createRemarkKey } from './create-remark-key';

export const { storeRemarkPdk, cacheRemarkPdk, loadRemarkPdk, clearRemarkPdk } =
  createRemarkKey(vitalSecrets);
