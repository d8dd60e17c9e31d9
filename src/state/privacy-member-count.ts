import { useEffect, useSyncExternalStore } from 'react';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { createMemberCountRefresh } from '@/services/groups/privacy/privacy-member-count';
import { getPrivacyRoster } from '@/services/groups/requests/privacy-group-roster';
import { relayService } from '@/services/relay/relay-service';
import { getPrivateCount, subscribeMyGroups } from './groups';

export const refreshPrivacyMemberCount = createMemberCountRefresh({
  getPrivacyRoster,
  getGk,
  noteRefusal() {
    relayService.reconcilePrivacyMembership().catch(logFailure('[privacy] 成员核对失败:'));
  },
});

/**
 * The number of members of a private group, or 0 until it is known. For other groups, `enabled`
 * must be false.
 */
export function usePrivacyMemberCount(did: Did, groupId: string, enabled: boolean): number {
  useEffect(() => {
    if (enabled) void refreshPrivacyMemberCount(did, groupId);
  }, [did, groupId, enabled]);

  const count = useSyncExternalStore(subscribeMyGroups, () => getPrivateCount(groupId));
  return enabled && groupId ? count : 0;
}
