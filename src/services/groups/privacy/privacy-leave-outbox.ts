import { type Did, type DidHex, didHex } from '@/lib/did';
import { createQueue } from '@/lib/queue';
import { parseSecretJson } from '@/lib/secret-json';
import { createSharedRuns } from '@/lib/shared-runs';
import type { PrivacyLeaveNotice } from '@/services/groups/requests/group-types';
import type { SecretStore } from '@/services/groups/secret-store';

type SendLeave = (did: Did, groupId: string, admissionId: string) => Promise<unknown>;

/**
 * Stores the notices that tell the identity's other devices which private groups the user has left,
 * until they are sent. Also stores the id of the user's last membership in each private group,
 * because a notice counts only for the membership that it names.
 */
export function createPrivacyLeaveOutbox(store: SecretStore) {
  const inTurn = createQueue();
  const flushes = createSharedRuns<void>();
  /**
   * Identities that have no unsent notices about left groups. Without this list, the slow secure
   * store would be read each time messages are fetched.
   */
  const knownEmpty = new Set<DidHex>();

  async function pendingOf(did: Did): Promise<PrivacyLeaveNotice[]> {
    if (knownEmpty.has(didHex(did))) return [];
    const text = await store.get(pendingKey(did));
    const pending = parseSecretJson(text ?? '[]') as PrivacyLeaveNotice[];
    if (pending.length === 0) knownEmpty.add(didHex(did));
    return pending;
  }

  async function removePending(did: Did): Promise<void> {
    await store.remove(pendingKey(did));
    knownEmpty.add(didHex(did));
  }

  async function drop(did: Did, sent: PrivacyLeaveNotice): Promise<void> {
    const left = (await pendingOf(did)).filter((notice) => !isSame(notice, sent));
    if (left.length > 0) await store.set(pendingKey(did), JSON.stringify(left));
    else await removePending(did);
  }

  /** The ids of the identity's last membership in each group. The keys are group ids. */
  async function admissionsOf(did: Did): Promise<Record<string, string>> {
    const text = await store.get(admissionsKey(did));
    return parseSecretJson(text ?? '{}') as Record<string, string>;
  }

  return {
    enqueue: (did: Did, groupId: string, admissionId: string): Promise<void> =>
      inTurn(async () => {
        const notice = { groupId, signPub: admissionId };
        const pending = await pendingOf(did);
        if (pending.some((other) => isSame(other, notice))) return;
        await store.set(pendingKey(did), JSON.stringify([...pending, notice]));
        knownEmpty.delete(didHex(did));
      }),

    /**
     * Tells the identity's other devices which groups the user has left. If a notice can't be sent,
     * it and the later ones stay for the next call.
     */
    flush: (did: Did, send: SendLeave): Promise<void> =>
      flushes.run(didHex(did), async () => {
        for (const notice of await inTurn(() => pendingOf(did))) {
          await send(did, notice.groupId, notice.signPub);
          await inTurn(() => drop(did, notice));
        }
      }),

    rememberAdmission: (did: Did, groupId: string, admissionId: string): Promise<void> =>
      inTurn(async () => {
        const admissions = await admissionsOf(did);
        if (admissions[groupId] === admissionId) return;
        const next = { ...admissions, [groupId]: admissionId };
        await store.set(admissionsKey(did), JSON.stringify(next));
      }),

    lastAdmission: (did: Did, groupId: string): Promise<string | null> =>
      inTurn(async () => (await admissionsOf(did))[groupId] ?? null),

    /**
     * Removes an identity's unsent notices that it has left groups, and the ids of its memberships.
     * Called when the identity is removed from this device.
     */
    clear: (did: Did): Promise<void> =>
      inTurn(async () => {
        await store.remove(admissionsKey(did));
        await removePending(did);
      }),
  };
}

const isSame = (a: PrivacyLeaveNotice, b: PrivacyLeaveNotice): boolean =>
  a.groupId === b.groupId && a.signPub === b.signPub;

const pendingKey = (did: Did): string => `privgk-leaves.${didHex(did)}`;

const admissionsKey = (did: Did): string => `privgk-admissions.${didHex(did)}`;
