import { useFocusEffect } from 'expo-router';
import { useCallback } from 'react';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { useLasting } from '@/lib/use-lasting';
import { appState } from '@/platform/app-state';
import type { Conversation } from '@/services/chat/chat-records';
import { retryRestore } from '@/services/groups/restore/social-restore';
import { isPhoneOffline } from '@/services/relay/lifecycle/net-phase';
import { relayService } from '@/services/relay/relay-service';
import { resetConvOverlay } from '@/state/conv-overlay';
import { refreshPrivacyMemberCount } from '@/state/privacy-member-count';

const UPKEEP_MS = 20_000;
const MEMBER_COUNT_MS = 10 * 60_000;

/** Keeps the groups in the list in step with the server while the list is visible. */
export function useChatListUpkeep(did: Did, conversations: readonly Conversation[]): void {
  const { refreshMemberCounts } = useLasting({
    refreshMemberCounts(): void {
      for (const { kind, groupId } of conversations) {
        if (kind === 'privacy' && groupId) {
          void refreshPrivacyMemberCount(did, groupId, MEMBER_COUNT_MS);
        }
      }
    },
  });

  useFocusEffect(
    useCallback(() => {
      relayService
        .reconcilePrivacyMembership()
        .catch(logFailure('[chat-list] 隐私群成员核对失败:'));
      const timer = did ? startUpkeep(did, refreshMemberCounts) : undefined;
      return () => {
        clearInterval(timer);
        resetConvOverlay();
      };
    }, [did, refreshMemberCounts]),
  );
}

/**
 * Fetches contacts and groups that this device lacks, and counts the members of private groups, now
 * and at intervals. Failures aren't logged, because the next interval tries again.
 */
function startUpkeep(did: Did, refreshMemberCounts: () => void) {
  const retry = () => void retryRestore(did).catch(() => {});
  refreshMemberCounts();
  retry();
  return setInterval(() => {
    // Timers go on in a hidden browser page, but nobody looks at its list, so the servers are
    // spared.
    if (appState.current === 'background') return;
    // Tries again to restore missing contacts and groups, even if the phone reports that it is
    // offline, because some phones report that wrongly.
    retry();
    if (isPhoneOffline()) return;
    refreshMemberCounts();
    relayService.sweepDissolvedPrivacyGroups().catch(() => {});
  }, UPKEEP_MS);
}
