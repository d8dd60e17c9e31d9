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
  // Looked up when called: `persist` belongs to a load cycle.
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
});

export const { refreshPrivacyMemberCount } = roster;

/** 0 for a group that isn't private. */
export function usePrivacyMemberCount(did: Did, groupId: string, enabled: boolean): number {
  useEffect(() => {
    if (enabled) void refreshPrivacyMemberCount(did, groupId);
  }, [did, groupId, enabled]);

  const count = useSyncExternalStore(roster.subscribe, () => roster.snapshot(did, groupId));
  return enabled && groupId ? count : 0;
}
