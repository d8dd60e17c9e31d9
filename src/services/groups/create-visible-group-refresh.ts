import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { appState } from '@/platform/app-state';

const PAUSE_MS = 20_000;

interface VisibleGroupPorts {
  appState: Pick<typeof appState, 'current'>;
  isMyGroupsReady(): boolean;
  getMyGroup(groupId: string): object | null | undefined;
  refreshGroupState(groupId: string, did: Did): Promise<unknown>;
  refreshPrivacyGroupState(groupId: string, did: Did): Promise<unknown>;
  /**
   * Hides messages that came live, but that the store refused to keep, because their authors are
   * muted or were removed.
   */
  reviewLiveTexts(groupId: string): Promise<void>;
  hydrateAnnouncementSeen(did: Did, groupId: string): Promise<void>;
}

/**
 * Keeps a group up to date while its page is open, until the function that `watchVisibleGroup`
 * returns is called.
 */
export const createVisibleGroupRefresh = (ports: VisibleGroupPorts) =>
  function watchVisibleGroup(groupId: string, isPrivate: boolean, did: Did): () => void {
    const refresh = isPrivate ? ports.refreshPrivacyGroupState : ports.refreshGroupState;

    function step(): void {
      // Skips the refresh while the page is hidden, because browsers still run its timers then.
      if (ports.appState.current === 'background') return;
      // The identity may have left the group since its page was opened.
      if (ports.isMyGroupsReady() && !ports.getMyGroup(groupId)) return;
      refresh(groupId, did)
        .then(() => ports.reviewLiveTexts(groupId))
        .catch(logFailure('[group-refresh] refresh failed:'));
    }

    void ports.hydrateAnnouncementSeen(did, groupId);
    step();
    const timer = setInterval(step, PAUSE_MS);
    return () => clearInterval(timer);
  };
