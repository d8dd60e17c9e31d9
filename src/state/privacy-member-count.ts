import { useEffect, useSyncExternalStore } from 'react';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { getGk } from '@/services/groups/privacy/privacy-gk';
import { createPrivacyRoster } from '@/services/groups/privacy/privacy-member-count';
import { getPrivacyRoster } from '@/services/groups/requests/privacy-group-roster';
import { relayService } from '@/services/relay/relay-service';
import { kvGet, kvSet } from './persist';

const roster = createPrivacyRoster({
  getPrivacyRoster,
  getGk,
  noteRefusal() {
    relayService.reconcilePrivacyMembership().catch(logFailure('[privacy] 成员核对失败:'));
  },
  kvGet,
  kvSet,
});

export const { refreshPrivacyMemberCount } = roster;

/**
 * The number of members of a private group, or 0 until it is known. For other groups, `enabled`
 * must be false.
 */
export function usePrivacyMemberCount(did: Did, groupId: string, enabled: boolean): number {
  useEffect(() => {
    if (enabled) void refreshPrivacyMemberCount(did, groupId);
  }, [did, groupId, enabled]);

  const count = useSyncExternalStore(roster.subscribe, () => roster.snapshot(did, groupId));
  return enabled && groupId ? count : 0;
}
