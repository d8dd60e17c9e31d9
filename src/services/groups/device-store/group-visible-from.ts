import { kvGet, kvSet } from '@/state/persist';
import { createGroupVisibleFrom } from './create-group-visible-from';

export const {
  loadGroupVisibleFrom,
  groupVisibleFrom,
  setGroupVisibleFrom,
  isBeforeVisibleFrom,
  deviceSince,
} = createGroupVisibleFrom({
  // Wrapped in a function, because an import cycle may load that module later.
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
});
