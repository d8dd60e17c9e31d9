import { useSyncExternalStore } from 'react';
import {
  getAnnouncement,
  subscribeAnnouncements,
} from '@/services/groups/announcements/announcement-state';

/**
 * The group's announcement as last loaded, or `UNKNOWN_ANNOUNCEMENT`. This hook doesn't load it.
 */
export const useAnnouncement = (groupId: string) =>
  useSyncExternalStore(subscribeAnnouncements, () => getAnnouncement(groupId));
