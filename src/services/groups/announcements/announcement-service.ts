import { loadGroupKeyRing } from '@/services/groups/keys/group-keyring';
import { updateGroupMeta } from '@/services/groups/normal/normal-group-service';
import { updatePrivacyGroupMeta } from '@/services/groups/privacy/privacy-group-service';
import { getGroup } from '@/services/groups/requests/group-requests';
import { getPrivacyGroup } from '@/services/groups/requests/privacy-group-requests';
import { applyAnnouncement } from './announcement-reader';
import { getAnnouncement } from './announcement-state';
import { createAnnouncementService } from './create-announcement-service';

export const {
  refreshAnnouncement,
  writeAnnouncement,
  resealAnnouncementIfNeeded,
  readyAnnouncement,
} = createAnnouncementService({
  applyAnnouncement,
  getAnnouncement,
  loadGroupKeyRing,
  getGroup: (groupId) => getGroup(groupId, { foreground: true }),
  getPrivacyGroup,
  updateGroupMeta,
  updatePrivacyGroupMeta,
});
