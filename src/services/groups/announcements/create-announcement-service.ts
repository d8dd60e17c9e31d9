import { serverTimeNow } from '@/core/server-time';
import { type Did, didHex } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import type { GroupKeyRing } from '@/services/groups/keys/group-keyring';
import type { AnnouncementState } from '@/services/groups/requests/group-types';
import { bytesToB64 } from '@/services/store/bytes';
import { type Announcement, sealAnnouncement } from './announcement-envelope';
import { type AnnouncedRecord, NOT_SEALED } from './announcement-reader';

interface AnnouncementServicePorts {
  reader: {
    applyAnnouncement(did: Did, groupId: string, record: AnnouncedRecord): Promise<number>;
    announcementEnvelopeVersion(groupId: string): 0 | 1 | 2 | undefined;
  };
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

/** `sealedEpoch` is -1 for a group without a readable envelope. */
export type RefreshedAnnouncement = AnnouncementState & { sealedEpoch: number };

/** Writes announcements, and seals them anew when members couldn't read them any more. */
export function createAnnouncementService(ports: AnnouncementServicePorts) {
  const { reader } = ports;

  async function write(
    did: Did,
    groupId: string,
    isPrivacy: boolean,
    announcementEnc: string,
  ): Promise<void> {
    const metaVersion = ports.getAnnouncement(groupId).metaVersion + 1;
    if (isPrivacy) await ports.updatePrivacyGroupMeta(did, groupId, { announcementEnc });
    else await ports.updateGroupMeta(groupId, { announcementEnc });
    await reader.applyAnnouncement(did, groupId, { announcementEnc, metaVersion });
  }

  /** Null without a key. */
  async function newestKey(did: Did, groupId: string) {
    const ring = await ports.loadGroupKeyRing(did, groupId);
    const epoch = Math.max(...ring.keys());
    const key = ring.get(epoch);
    return key ? { epoch, key } : null;
  }

  async function refreshAnnouncement(
    did: Did,
    groupId: string,
    isPrivacy: boolean,
  ): Promise<RefreshedAnnouncement> {
    const group = groupId.slice(0, 8);
    let sealedEpoch = NOT_SEALED;
    try {
      const record = await (isPrivacy ? ports.getPrivacyGroup(groupId) : ports.getGroup(groupId));
      if (record) sealedEpoch = await reader.applyAnnouncement(did, groupId, record);
      else console.warn(`[announce] 取群对象为空 group=${group} privacy=${isPrivacy}`);
    } catch (error) {
      logFailure(`[announce] 拉取失败 group=${group}`)(error);
    }
    return { ...ports.getAnnouncement(groupId), sealedEpoch };
  }

  async function reseal(
    did: Did,
    groupId: string,
    isPrivacy: boolean,
    { plain, sealedEpoch }: RefreshedAnnouncement,
    isGood: (newestEpoch: number) => boolean,
  ): Promise<void> {
    // What couldn't be asked for now may have changed, and would get its old text back.
    const isFresh = plain && sealedEpoch !== NOT_SEALED;
    const newest = isFresh && (await newestKey(did, groupId));
    if (!newest || isGood(newest.epoch)) return;
    const { epoch, key } = newest;
    const envelope = sealAnnouncement(key, epoch, groupId, plain);
    await write(did, groupId, isPrivacy, bytesToB64(envelope));
    console.log(`[announce] 已重封公告 group=${groupId.slice(0, 8)} epoch=${epoch}`);
  }

  return {
    /** Gives what is known when the store can't be asked. */
    refreshAnnouncement,

    /** An empty text takes the announcement away. */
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

    /** After the group got a new key. */
    async resealAnnouncementIfNeeded(did: Did, groupId: string, isPrivacy: boolean): Promise<void> {
      const run = async () => {
        const state = await refreshAnnouncement(did, groupId, isPrivacy);
        const isCurrent = (epoch: number) =>
          state.sealedEpoch === epoch && reader.announcementEnvelopeVersion(groupId) === 2;
        await reseal(did, groupId, isPrivacy, state, isCurrent);
      };
      await run().catch(logFailure('[announce] 重封失败(下次改公告/换代会自愈):'));
    },

    /** Before newcomers get keys: the first version can't be read without the old group key. */
    async upgradeLegacyAnnouncement(did: Did, groupId: string, isPrivacy: boolean): Promise<void> {
      const isLegacy = () => reader.announcementEnvelopeVersion(groupId) === 1;
      const run = async () => {
        const known = reader.announcementEnvelopeVersion(groupId);
        if (known === 0 || known === 2) return;
        const state = await refreshAnnouncement(did, groupId, isPrivacy);
        if (isLegacy()) await reseal(did, groupId, isPrivacy, state, () => false);
      };
      await run().catch(logFailure('[announce] 旧版公告升级失败(下次接待新人时再试):'));
    },
  };
}
