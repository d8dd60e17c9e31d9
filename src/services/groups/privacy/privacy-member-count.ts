import { serverTimeNow } from '@/core/server-time';
import { bodyOf, type Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import { receivedInteger } from '@/lib/received-values';
import { createSharedRuns } from '@/lib/shared-runs';
import type { GroupIdentity } from '@/services/crypto';

interface PrivacyRosterPorts {
  getPrivacyRoster(groupId: string, identity: GroupIdentity): Promise<{ count: number }>;
  getGk(did: Did, groupId: string): Promise<GroupIdentity | null>;
  /**
   * Called if the store refuses to send the member list. The user may have been removed from the
   * group.
   */
  noteRefusal(): void;
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
}

/**
 * The number of members of each private group. This device doesn't store their member lists, so the
 * store is asked. The last number is stored, and shown after a start until the store has answered.
 */
export function createPrivacyRoster(ports: PrivacyRosterPorts) {
  const { getPrivacyRoster, getGk, noteRefusal, kvGet, kvSet } = ports;
  const counts = new Map<string, number>();
  const readAt = new Map<string, number>();
  const listeners = new Set<() => void>();
  const reads = createSharedRuns<void>();

  function show(key: string, count: number): void {
    counts.set(key, count);
    for (const listener of listeners) listener();
  }

  /** Shows the number that was stored last. If there is none, only the user is counted. */
  async function restore(key: string): Promise<void> {
    if (counts.has(key)) return;
    const stored = await kvGet(key).catch(logFailure('[privacy] Member count not read:'));
    show(key, receivedInteger(stored, { least: 1 }) ?? 1);
  }

  async function read(did: Did, groupId: string): Promise<void> {
    const key = keyOf(did, groupId);
    await restore(key);
    const identity = await getGk(did, groupId);
    if (!identity) return;
    const { count } = await getPrivacyRoster(groupId, identity);
    readAt.set(key, serverTimeNow());
    if (counts.get(key) === count) return;
    show(key, count);
    await kvSet(key, count).catch(logFailure('[privacy] Member count not kept:'));
  }

  return {
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    /** The known number of members, for screens. It is 0 until the stored number was read. */
    snapshot: (did: Did, groupId: string): number => counts.get(keyOf(did, groupId)) ?? 0,

    /**
     * Asks the store for the number of members. Never fails, because the last known number stays.
     * The store can send only the whole member list, so screens with many groups pass a `maxAgeMs`
     * and show older numbers.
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

const keyOf = (did: Did, groupId: string): string =>
  `group.private_count.v1.${bodyOf(did)}.${groupId}`;
