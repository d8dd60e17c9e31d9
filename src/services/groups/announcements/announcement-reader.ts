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

/** The fields of a group's record at the store that concern its announcement. */
export type AnnouncedRecord = Partial<Pick<GroupInfo, 'announcementEnc' | 'metaVersion'>>;

/**
 * How many announcement keys from other members this device keeps, besides the one that decrypted
 * the last announcement. A key may arrive before its announcement.
 */
const MOST_WAITING = 7;

/**
 * Reads the announcements in the records of groups. The key of an announcement is derived from a
 * group key. Members who joined later don't have that group key, so others send them the key of the
 * announcement. This device keeps such keys, and tries them on each new record.
 */
export function createAnnouncementReader({
  announcements,
  loadGroupKeyRing,
}: AnnouncementReaderPorts) {
  /** Finds the key that decrypts the announcement, among those that members sent to this device. */
  async function findGivenKey(
    did: Did,
    groupId: string,
    envelope: Uint8Array,
  ): Promise<EpochKey | undefined> {
    const seal = unpackAnnounceEnc(envelope);
    const given = await announcements.getAnnouncementKeys(did, groupId);
    const noGroupKey = () => null;
    const opens = ({ key }: EpochKey) => openAnnouncement(envelope, groupId, noGroupKey, () => key);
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
    // The key that decrypted this announcement stays. Keys of earlier epochs are useless now, but
    // those of later ones may belong to a newer announcement.
    const next = (keys: readonly EpochKey[]) => [
      given,
      ...keys.filter(({ epoch }) => epoch > given.epoch),
    ];
    await announcements
      .changeAnnouncementKeys(did, groupId, next)
      .catch(logFailure('[announce] 公告钥整理失败:'));
  }

  return {
    /**
     * Reads the announcement in a group's record. Never fails: one that can't be read is kept as
     * unreadable.
     */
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

    /** The announcement's key, for members whose group keys don't decrypt the announcement. */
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
     * Keeps an announcement key that a member has sent, until it is known which key decrypts the
     * group's announcement. Returns false if this device doesn't need the key.
     */
    async holdAnnouncementKey(did: Did, groupId: string, given: EpochKey): Promise<boolean> {
      const { envelope, plain } = announcements.getAnnouncement(groupId);
      const isRead = plain && envelope && unpackAnnounceEnc(envelope)?.keyEpoch === given.epoch;
      if (isRead || (await loadGroupKeyRing(did, groupId)).has(given.epoch)) return false;
      const isGiven = ({ epoch, key }: EpochKey) => epoch === given.epoch && equals(key, given.key);
      await announcements.changeAnnouncementKeys(did, groupId, (keys) => {
        if (keys.some(isGiven)) return keys;
        // If there are too many keys, the oldest are dropped, but never the first: it may be the
        // one that decrypted the present announcement.
        const isKept = (index: number) => index === 0 || index > keys.length - MOST_WAITING;
        return [...keys.filter((_, index) => isKept(index)), given];
      });
      return true;
    },
  };
}

export const { applyAnnouncement, announcementKeyToShare, holdAnnouncementKey } =
  createAnnouncementReader({ announcements, loadGroupKeyRing });
