import { secretStore } from '@/services/groups/secret-store';
import { createAnnouncementState } from './create-announcement-state';

export const {
  subscribeAnnouncements,
  getAnnouncement,
  setAnnouncement,
  getAnnouncementBannerId,
  markAnnouncementBodySeen,
  hydrateAnnouncementSeen,
  getAnnouncementKeys,
  changeAnnouncementKeys,
  clearAnnouncement,
  clearAnnouncementsInMemory,
  bindAnnouncementAccount,
} = createAnnouncementState(secretStore);
