import { kvGet, kvSet } from '@/state/persist';
import { createGroupVisibleFrom } from './create-group-visible-from';

export const {
  loadGroupVisibleFrom,
  groupVisibleFrom,
  setGroupVisibleFrom,
  isBeforeVisibleFrom,
  deviceSince,
} = createGroupVisibleFrom({
  // Looked up when called: `persist` belongs to a load cycle.
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
});
