import { equals } from 'uint8arrays/equals';
import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import { createSnapshot } from '@/lib/snapshot';
import { decodeEpochKey, type EpochKey, encodeEpochKey } from '@/services/groups/keys/epoch-key';
import type { AnnouncementState } from '@/services/groups/requests/group-types';
import type { SecretStore } from '@/services/groups/secret-store';
import { createAnnouncementSeen } from './announcement-seen';

/** Used until the store has told whether the group has an announcement. */
export const UNKNOWN_ANNOUNCEMENT: AnnouncementState = {
  hasEnc: false,
  plain: null,
  metaVersion: 0,
};

const NONE = new Uint8Array();

/** What the signed-in identity knows of the announcements in its groups. */
export function createAnnouncementState(store: SecretStore) {
  const seen = createAnnouncementSeen(store);
  const changes = createSnapshot(0);
  const inTurn = createKeyedQueue();
  const states = new Map<string, { owner: DidHex; state: AnnouncementState }>();
  /**
   * The identity whose announcements are accepted: any until the app knows who is signed in, and
   * none after signing out.
   */
  let bound: DidHex | 'anybody' | 'nobody' = 'anybody';

  const changed = () => changes.set(changes.get() + 1);
  const isBound = (did: Did): boolean => bound === 'anybody' || bound === didHex(did);

  function stateOf(did: Did, groupId: string): AnnouncementState | undefined {
    const held = states.get(groupId);
    return held?.owner === didHex(did) ? held.state : undefined;
  }

  function bind(next: typeof bound): void {
    bound = next;
    states.clear();
    seen.forgetSeen();
    changed();
  }

  return {
    subscribeAnnouncements: changes.subscribe,

    getAnnouncement: (groupId: string): AnnouncementState =>
      states.get(groupId)?.state ?? UNKNOWN_ANNOUNCEMENT,

    /** Ignores a state that is older than the present one. */
    setAnnouncement(groupId: string, state: AnnouncementState, did: Did): void {
      if (!isBound(did)) return;
      const held = stateOf(did, groupId);
      if (held && (held.metaVersion > state.metaVersion || isSame(held, state))) return;

      states.set(groupId, { owner: didHex(did), state });
      void seen.observeAnnouncement(seenKey(did, groupId), state);
      changed();
    },

    /**
     * The id of the banner for an announcement that the user hasn't read. Null if there is nothing
     * new to read.
     */
    getAnnouncementBannerId: (did: Did, groupId: string): string | null =>
      isBound(did) ? seen.bannerIdOf(seenKey(did, groupId)) : null,

    /**
     * Hides the banner with this id, because the user has read the announcement or closed the
     * banner. The banner of a newer text stays.
     */
    async markAnnouncementBodySeen(did: Did, groupId: string, bannerId: string): Promise<boolean> {
      const saving = isBound(did) && seen.markSeen(seenKey(did, groupId), bannerId);
      if (!saving) return false;
      changed();
      await saving;
      return true;
    },

    async hydrateAnnouncementSeen(did: Did, groupId: string): Promise<void> {
      if (!isBound(did)) return;
      await seen.loadSeen(seenKey(did, groupId), () => stateOf(did, groupId), changed);
    },

    /**
     * The announcement keys that other members sent. One of them may decrypt the current
     * announcement.
     */
    async getAnnouncementKeys(did: Did, groupId: string): Promise<EpochKey[]> {
      const text = await store
        .get(keyKey(did, groupId))
        .catch(logFailure('[announce] 读公告钥失败:'));
      return decodeKeys(text ?? '');
    },

    /**
     * Changes the stored keys of announcements. Fails if they can't be read, because they would be
     * overwritten.
     */
    changeAnnouncementKeys: (
      did: Did,
      groupId: string,
      next: (keys: readonly EpochKey[]) => readonly EpochKey[],
    ): Promise<void> =>
      inTurn(keyKey(did, groupId), async () => {
        const text = (await store.get(keyKey(did, groupId))) ?? '';
        const changed = next(decodeKeys(text)).map(encodeEpochKey).join('\n');
        if (changed !== text) await store.set(keyKey(did, groupId), changed);
      }),

    /**
     * Removes what this device knows of the announcement, because the identity has left the group.
     * Never fails.
     */
    async clearAnnouncement(did: Did, groupId: string): Promise<void> {
      if (stateOf(did, groupId)) states.delete(groupId);
      const clearing = seen.clearSeen(seenKey(did, groupId));
      changed();
      const key = keyKey(did, groupId);
      const removal = inTurn(key, () => store.remove(key));
      await Promise.all([clearing, removal.catch(logFailure('[announce] 清公告钥失败:'))]);
    },

    clearAnnouncementsInMemory: (): void => bind('nobody'),

    bindAnnouncementAccount(did: Did): void {
      if (bound !== didHex(did)) bind(didHex(did));
    },
  };
}

const isSame = (a: AnnouncementState, b: AnnouncementState): boolean =>
  a.hasEnc === b.hasEnc &&
  a.metaVersion === b.metaVersion &&
  a.plain?.text === b.plain?.text &&
  a.plain?.at === b.plain?.at &&
  equals(a.envelope ?? NONE, b.envelope ?? NONE);

const seenKey = (did: Did, groupId: string): string => `ann-seen.${didHex(did)}.${groupId}`;

const keyKey = (did: Did, groupId: string): string => `ann-key.${didHex(did)}.${groupId}`;

/** The text has one key per line. Damaged lines are skipped. */
function decodeKeys(text: string): EpochKey[] {
  return text.split('\n').flatMap((line) => {
    try {
      return (line && decodeEpochKey(line)) || [];
    } catch (error) {
      logFailure('[announce] 读公告钥失败:')(error);
      return [];
    }
  });
}
