import { equals } from 'uint8arrays/equals';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { EpochKey } from '@/services/groups/keys/epoch-key';
import { announcementKey } from '@/services/groups/keys/group-key-chain';
import { type GroupKeyRing, loadGroupKeyRing } from '@/services/groups/keys/group-keyring';
import type { GroupInfo } from '@/services/groups/requests/group-types';
import { b64ToBytes } from '@/services/store/bytes';
import { openAnnouncement, unpackAnnounceEnc } from './announcement-envelope';
import * as announcements from './announcement-state';

interface AnnouncementReaderPorts {
  announcements: Pick<
    typeof announcements,
    'getAnnouncement' | 'setAnnouncement' | 'getAnnouncementKeys' | 'changeAnnouncementKeys'
  >;
  loadGroupKeyRing(did: Did, groupId: string): Promise<GroupKeyRing>;
}

/** Of the group, as the store has it. */
export type AnnouncedRecord = Partial<Pick<GroupInfo, 'announcementEnc' | 'metaVersion'>>;

/** So many keys wait at most beside the one that opened the announcement last. */
const MOST_WAITING = 7;

/**
 * Reads the announcements in the records of groups:
 *
 *     the group key is here ........ the announcement's key follows from it
 *     who came after that key ...... gets the announcement's key from members, and holds it
 *     the store's record comes ..... the held key that opens it counts, whatever its number
 */
export function createAnnouncementReader({
  announcements,
  loadGroupKeyRing,
}: AnnouncementReaderPorts) {
  /** Of the keys that members gave this device, the one that opens the announcement. */
  async function findGivenKey(
    did: Did,
    groupId: string,
    envelope: Uint8Array,
  ): Promise<EpochKey | undefined> {
    const seal = unpackAnnounceEnc(envelope);
    const given = await announcements.getAnnouncementKeys(did, groupId);
    const [noGroupKey, keyOf] = [
      () => null,
      ({ key }: EpochKey) =>
        () =>
          key,
    ];
    const opens = (each: EpochKey) => openAnnouncement(envelope, groupId, noGroupKey, keyOf(each));
    return given.find((each) => seal?.ver === 2 && each.epoch === seal.keyEpoch && opens(each));
  }

  async function read(did: Did, groupId: string, enc: string, metaVersion: number): Promise<void> {
    const envelope = b64ToBytes(enc);
    const known = announcements.getAnnouncement(groupId);
    if (known.plain && known.envelope && equals(known.envelope, envelope)) {
      return announcements.setAnnouncement(groupId, { ...known, metaVersion }, did);
    }
    const ring = await loadGroupKeyRing(did, groupId);
    const given = await findGivenKey(did, groupId, envelope);
    const groupKeyOf = (epoch: number) => ring.get(epoch);
    const plain = openAnnouncement(envelope, groupId, groupKeyOf, () => given?.key);
    announcements.setAnnouncement(groupId, { hasEnc: true, plain, metaVersion, envelope }, did);
    if (!given) return;
    // The others are false or too old. Later ones may be for a record that is newer than this.
    const next = (keys: readonly EpochKey[]) => [
      given,
      ...keys.filter(({ epoch }) => epoch > given.epoch),
    ];
    await announcements
      .changeAnnouncementKeys(did, groupId, next)
      .catch(logFailure('[announce] 公告钥整理失败:'));
  }

  return {
    /** Never fails. */
    async applyAnnouncement(did: Did, groupId: string, record: AnnouncedRecord): Promise<void> {
      const { announcementEnc, metaVersion = 0 } = record;
      if (!announcementEnc) {
        announcements.setAnnouncement(groupId, { hasEnc: false, plain: null, metaVersion }, did);
        return;
      }
      await read(did, groupId, announcementEnc, metaVersion).catch((error) => {
        logFailure(`[announce] 解公告出错 group=${groupId.slice(0, 8)}`)(error);
        announcements.setAnnouncement(groupId, { hasEnc: true, plain: null, metaVersion }, did);
      });
    },

    /** For members who can't read the announcement with the keys that they get. */
    async announcementKeyToShare(did: Did, groupId: string): Promise<EpochKey | null> {
      const { envelope, plain } = announcements.getAnnouncement(groupId);
      if (!envelope || !plain) return null;
      const seal = unpackAnnounceEnc(envelope);
      if (seal?.ver !== 2) return null;
      const { keyEpoch: epoch } = seal;
      const given = await findGivenKey(did, groupId, envelope);
      const groupKey = (await loadGroupKeyRing(did, groupId)).get(epoch);
      const derived = groupKey && { epoch, key: announcementKey(groupKey, groupId, epoch) };
      return given ?? derived ?? null;
    },

    /**
     * Keeps a key that a member gave until the store's record tells whether it is right. False when
     * this device has no use for it.
     */
    async holdAnnouncementKey(did: Did, groupId: string, given: EpochKey): Promise<boolean> {
      const { envelope, plain } = announcements.getAnnouncement(groupId);
      const isRead = plain && envelope && unpackAnnounceEnc(envelope)?.keyEpoch === given.epoch;
      if (isRead || (await loadGroupKeyRing(did, groupId)).has(given.epoch)) return false;
      const isGiven = ({ epoch, key }: EpochKey) => epoch === given.epoch && equals(key, given.key);
      await announcements.changeAnnouncementKeys(did, groupId, (keys) => {
        if (keys.some(isGiven)) return keys;
        // The first may be the one that opened the announcement last.
        const isKept = (index: number) => index === 0 || index > keys.length - MOST_WAITING;
        return [...keys.filter((_, index) => isKept(index)), given];
      });
      return true;
    },
  };
}

export const { applyAnnouncement, announcementKeyToShare, holdAnnouncementKey } =
  createAnnouncementReader({ announcements, loadGroupKeyRing });
