import { serverTimeNow } from '@/core/server-clock';
import { type Did, didHex } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import type { GroupKeyRing } from '@/services/groups/keys/group-keyring';
import type { AnnouncementState } from '@/services/groups/requests/group-types';
import { bytesToB64 } from '@/services/store/bytes';
import { type Announcement, sealAnnouncement, unpackAnnounceEnc } from './announcement-envelope';
import type { AnnouncedRecord } from './announcement-reader';

interface AnnouncementServicePorts {
  applyAnnouncement(did: Did, groupId: string, record: AnnouncedRecord): Promise<void>;
  getAnnouncement(groupId: string): AnnouncementState;
  loadGroupKeyRing(did: Did, groupId: string): Promise<GroupKeyRing>;
  getGroup(groupId: string): Promise<AnnouncedRecord | null>;
  getPrivacyGroup(groupId: string): Promise<AnnouncedRecord | null>;
  updateGroupMeta(groupId: string, change: { announcementEnc: string }): Promise<unknown>;
  updatePrivacyGroupMeta(
    did: Did,
    groupId: string,
    change: { announcementEnc: string },
  ): Promise<unknown>;
}

/** Writes announcements, and encrypts them again if new members couldn't read them otherwise. */
export function createAnnouncementService(ports: AnnouncementServicePorts) {
  async function write(
    did: Did,
    groupId: string,
    isPrivacy: boolean,
    announcementEnc: string,
  ): Promise<void> {
    const metaVersion = ports.getAnnouncement(groupId).metaVersion + 1;
    if (isPrivacy) await ports.updatePrivacyGroupMeta(did, groupId, { announcementEnc });
    else await ports.updateGroupMeta(groupId, { announcementEnc });
    await ports.applyAnnouncement(did, groupId, { announcementEnc, metaVersion });
  }

  /** The newest key of the group that this device has. Null if it has none. */
  async function newestKey(did: Did, groupId: string) {
    const ring = await ports.loadGroupKeyRing(did, groupId);
    const epoch = Math.max(...ring.keys());
    const key = ring.get(epoch);
    return key ? { epoch, key } : null;
  }

  /**
   * Reads the group's announcement from its store. Returns false if the store doesn't answer or
   * doesn't know the group. Never fails.
   */
  async function fetchLatest(did: Did, groupId: string, isPrivacy: boolean): Promise<boolean> {
    const group = groupId.slice(0, 8);
    const record = await (isPrivacy ? ports.getPrivacyGroup : ports.getGroup)(groupId).catch(
      logFailure(`[announce] 拉取失败 group=${group}`),
    );
    if (record) await ports.applyAnnouncement(did, groupId, record);
    else if (record === null) {
      console.warn(`[announce] 取群对象为空 group=${group} privacy=${isPrivacy}`);
    }
    return !!record;
  }

  /**
   * Encrypts the announcement again with the newest group key, unless `isGood` says that it may
   * stay as it is.
   */
  async function reseal(
    did: Did,
    groupId: string,
    isPrivacy: boolean,
    isGood: (seal: { ver: number; keyEpoch: number }, newestEpoch: number) => boolean,
  ): Promise<void> {
    // If the store doesn't answer, this device may only know an old announcement. Encrypting and
    // saving that one would overwrite a newer one.
    if (!(await fetchLatest(did, groupId, isPrivacy))) return;
    const { plain, envelope } = ports.getAnnouncement(groupId);
    const seal = envelope && unpackAnnounceEnc(envelope);
    const newest = plain && seal && (await newestKey(did, groupId));
    if (!newest || isGood(seal, newest.epoch)) return;
    const { epoch, key } = newest;
    const sealed = sealAnnouncement(key, epoch, groupId, plain);
    await write(did, groupId, isPrivacy, bytesToB64(sealed));
    console.log(`[announce] 已重封公告 group=${groupId.slice(0, 8)} epoch=${epoch}`);
  }

  return {
    /**
     * Asks the group's store for the announcement. Returns the last known state if the store can't
     * be reached.
     */
    async refreshAnnouncement(
      did: Did,
      groupId: string,
      isPrivacy: boolean,
    ): Promise<AnnouncementState> {
      await fetchLatest(did, groupId, isPrivacy);
      return ports.getAnnouncement(groupId);
    },

    /** An empty text removes the announcement. */
    async writeAnnouncement({
      selfDid,
      groupId,
      isPrivacy,
      text: typed,
    }: {
      selfDid: Did;
      groupId: string;
      isPrivacy: boolean;
      text: string;
    }): Promise<void> {
      const text = typed.trim();
      if (!text) return write(selfDid, groupId, isPrivacy, '');
      const newest = await newestKey(selfDid, groupId);
      if (!newest) throw new CodedError('ERR_NO_GROUP_KEY', '本机没有本群群钥,无法加密公告');
      const by = isPrivacy ? '' : didHex(selfDid);
      const plain: Announcement = { text, by, at: serverTimeNow() };
      const envelope = sealAnnouncement(newest.key, newest.epoch, groupId, plain);
      await write(selfDid, groupId, isPrivacy, bytesToB64(envelope));
    },

    /**
     * Encrypts the announcement again if that is necessary. Call this after the group got a new
     * key. All members are sent the new key, but those who joined after the announcement was
     * written may lack the old one.
     */
    resealAnnouncementIfNeeded: (did: Did, groupId: string, isPrivacy: boolean): Promise<void> =>
      reseal(
        did,
        groupId,
        isPrivacy,
        ({ ver, keyEpoch }, newest) => ver === 2 && keyEpoch >= newest,
      ).catch(logFailure('[announce] 重封失败(下次改公告/换代会自愈):')),

    /**
     * Fetches the announcement, so that new members can be sent its key. Call this before they get
     * the group's key. If the announcement has the format of earlier versions, it needs an old
     * group key, so the owner's device encrypts it again.
     */
    async readyAnnouncement(
      did: Did,
      groupId: string,
      { isPrivacy, isOwner }: { isPrivacy: boolean; isOwner: boolean },
    ): Promise<void> {
      if (!isOwner) return void (await fetchLatest(did, groupId, isPrivacy));
      await reseal(did, groupId, isPrivacy, ({ ver }) => ver === 2).catch(
        logFailure('[announce] 旧版公告升级失败(下次接待新人时再试):'),
      );
    },
  };
}
