import { serverTimeNow } from '@/core/server-time';
import { bodyOf, type Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import { receivedInteger } from '@/lib/received-values';
import { createSharedRuns } from '@/lib/shared-runs';
import type { GroupIdentity } from '@/services/crypto';

interface PrivacyRosterPorts {
  getPrivacyRoster(groupId: string, identity: GroupIdentity): Promise<{ count: number }>;
  getGk(did: Did, groupId: string): Promise<GroupIdentity | null>;
  /** The store has refused: whoever was removed would go on writing to nobody. */
  noteRefusal(): void;
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
}

/**
 * How many belong to each private group. No member list lies on the phone, so the store tells. Its last
 * answer is kept: after a start it shows until the next one.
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

  /** Without an earlier answer there is oneself. */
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

    /** 0 for the moment that reading the stored count takes. */
    snapshot: (did: Did, groupId: string): number => counts.get(keyOf(did, groupId)) ?? 0,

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

const keyOf = (did: Did, groupId: string): string =>
  `group.private_count.v1.${bodyOf(did)}.${groupId}`;
