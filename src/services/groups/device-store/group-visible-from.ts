import { kvGet, kvSet } from '@/state/persist';
import { createGroupVisibleFrom } from './create-group-visible-from';

export const {
  loadGroupVisibleFrom,
  groupVisibleFrom,
  setGroupVisibleFrom,
  isBeforeVisibleFrom,
  deviceSince,
} = createGroupVisibleFrom({ kvGet, kvSet });
