import { useSyncExternalStore } from 'react';
import {
  getAnnouncement,
  subscribeAnnouncements,
} from '@/services/groups/announcements/announcement-state';

/** What this device knows of a group's announcement. */
export const useAnnouncement = (groupId: string) =>
  useSyncExternalStore(subscribeAnnouncements, () => getAnnouncement(groupId));
