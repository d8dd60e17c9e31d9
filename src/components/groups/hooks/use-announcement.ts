import { useSyncExternalStore } from 'react';
import {
  getAnnouncement,
  subscribeAnnouncements,
} from '@/services/groups/announcements/announcement-state';

/** The group's announcement as far as it is stored on this device. */
export const useAnnouncement = (groupId: string) =>
  useSyncExternalStore(subscribeAnnouncements, () => getAnnouncement(groupId));
