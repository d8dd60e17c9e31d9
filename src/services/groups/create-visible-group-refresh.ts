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
  /** Removes what came from people who may not speak any more. */
  reviewLiveTexts(groupId: string): Promise<void>;
  hydrateAnnouncementSeen(did: Did, groupId: string): Promise<void>;
}

/** Follows what others change in a group, for as long as somebody looks at it. */
export const createVisibleGroupRefresh = (ports: VisibleGroupPorts) =>
  function watchVisibleGroup(groupId: string, isPrivate: boolean, did: Did): () => void {
    const refresh = isPrivate ? ports.refreshPrivacyGroupState : ports.refreshGroupState;

    function step(): void {
      // A browser's timers go on in a hidden page.
      if (ports.appState.current === 'background') return;
      // The identity may have left it meanwhile.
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
