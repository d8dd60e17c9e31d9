import { appState } from '@/platform/app-state';
import { hydrateAnnouncementSeen } from '@/services/groups/announcements/announcement-state';
import { refreshGroupState } from '@/services/groups/normal/normal-group-service';
import { refreshPrivacyGroupState } from '@/services/groups/privacy/privacy-group-service';
import { relayService } from '@/services/relay/relay-service';
import { getMyGroup, isMyGroupsReady } from '@/state/groups';
import { refreshPrivacyMemberCount } from '@/state/privacy-member-count';
import { createVisibleGroupRefresh } from './create-visible-group-refresh';

export const watchVisibleGroup = createVisibleGroupRefresh({
  appState,
  isMyGroupsReady,
  getMyGroup,
  refreshGroupState,
  refreshPrivacyGroupState(groupId, did) {
    void refreshPrivacyMemberCount(did, groupId);
    return refreshPrivacyGroupState(groupId, did);
  },
  reviewLiveTexts: (groupId) => relayService.reviewLiveTexts(groupId),
  hydrateAnnouncementSeen,
});
