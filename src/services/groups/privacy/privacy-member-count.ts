import { serverTimeNow } from '@/core/server-time';
import type { Did } from '@/lib/did';
import { hasCode } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { GroupIdentity } from '@/services/crypto';

interface PrivacyRosterPorts {
  getPrivacyRoster(groupId: string, identity: GroupIdentity): Promise<{ count: number }>;
  getGk(did: Did, groupId: string): Promise<GroupIdentity | null>;
  /** The store has refused: whoever was removed would go on writing to nobody. */
  noteRefusal(): void;
}

/** How many belong to each private group. No member list lies on the phone, so the store tells. */
export function createPrivacyRoster({ getPrivacyRoster, getGk, noteRefusal }: PrivacyRosterPorts) {
  const counts = new Map<string, number>();
  const readAt = new Map<string, number>();
  const listeners = new Set<() => void>();
  const reads = createSharedRuns<void>();

  async function read(did: Did, groupId: string): Promise<void> {
    const identity = await getGk(did, groupId);
    if (!identity) return;
    const { count } = await getPrivacyRoster(groupId, identity);
    readAt.set(keyOf(did, groupId), serverTimeNow());
    if (counts.get(keyOf(did, groupId)) === count) return;
    counts.set(keyOf(did, groupId), count);
    for (const listener of listeners) listener();
  }

  return {
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    /** Until the store has answered, there is oneself. */
    snapshot: (did: Did, groupId: string): number => counts.get(keyOf(did, groupId)) ?? 1,

    /**
     * Never fails: what is known stays until the next time. The store can only send all members, so
     * lists of groups do with an older count.
     */
    async refreshPrivacyMemberCount(did: Did, groupId: string, maxAgeMs = 0): Promise<void> {
      const key = keyOf(did, groupId);
      const age = serverTimeNow() - (readAt.get(key) ?? Number.NEGATIVE_INFINITY);
      if (!did || !groupId || age < maxAgeMs) return;
      await reads
        .run(key, () => read(did, groupId))
        .catch((error) => {
          if (hasCode(error, 'ERR_NOT_MEMBER')) noteRefusal();
        });
    },
  };
}

const keyOf = (did: Did, groupId: string): string => `${did}/${groupId}`;
