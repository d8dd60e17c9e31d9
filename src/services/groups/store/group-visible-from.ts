import { kvGet, kvSet } from '@/state/persist';
import { createGroupVisibleFrom } from './create-group-visible-from';

export const {
  loadGroupVisibleFrom,
  groupVisibleFrom,
  setGroupVisibleFrom,
  isBeforeVisibleFrom,
  deviceSince,
} = createGroupVisibleFrom({
  // Called through a function because `persist` is part of an import cycle and may not be loaded
  // yet.
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
});
