import { kvGet, kvSet } from '@/state/persist';
import { createGroupVisibleFrom } from './create-group-visible-from';

export const {
  loadGroupVisibleFrom,
  groupVisibleFrom,
  setGroupVisibleFrom,
  isBeforeVisibleFrom,
  deviceSince,
} = createGroupVisibleFrom({
  // `kvGet` is looked up only when it is called, because its module is part of an import cycle.
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
});
