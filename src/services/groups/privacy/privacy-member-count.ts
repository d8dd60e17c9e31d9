import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { hasCode } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { GroupIdentity } from '@/services/crypto';

interface MemberCountPorts {
  /** Asks the store for the member list. The groups in `state` take its length over. */
  getPrivacyRoster(groupId: string, identity: GroupIdentity): Promise<unknown>;
  getGk(did: Did, groupId: string): Promise<GroupIdentity | null>;
  /**
   * Called if the store refuses to send the member list. The user may have been removed from the
   * group.
   */
  noteRefusal(): void;
}

/** Keeps the numbers of members of private groups up to date. */
export function createMemberCountRefresh(ports: MemberCountPorts) {
  const { getPrivacyRoster, getGk, noteRefusal } = ports;
  const readAt = new Map<string, number>();
  const reads = createSharedRuns<void>();

  async function read(did: Did, groupId: string): Promise<void> {
    const identity = await getGk(did, groupId);
    if (!identity) return;
    await getPrivacyRoster(groupId, identity);
    readAt.set(keyOf(did, groupId), serverTimeNow());
  }

  /**
   * Asks the store for the number of members. Never fails, because the last known number stays. The
   * store can send only the whole member list, so screens with many groups pass a `maxAgeMs` and
   * show older numbers.
   */
  return async function refreshPrivacyMemberCount(
    did: Did,
    groupId: string,
    maxAgeMs = 0,
  ): Promise<void> {
    const key = keyOf(did, groupId);
    const age = serverTimeNow() - (readAt.get(key) ?? Number.NEGATIVE_INFINITY);
    if (!did || !groupId || age < maxAgeMs) return;
    await reads
      .run(key, () => read(did, groupId))
      .catch((error) => {
        if (hasCode(error, 'ERR_NOT_MEMBER')) noteRefusal();
      });
  };
}

const keyOf = (did: Did, groupId: string): string => `${did}:${groupId}`;
