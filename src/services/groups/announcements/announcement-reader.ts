import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { EpochKey } from '@/services/groups/keys/epoch-key';
import { announcementKey } from '@/services/groups/keys/group-key-chain';
import { type GroupKeyRing, loadGroupKeyRing } from '@/services/groups/keys/group-keyring';
import type { AnnouncementState, GroupInfo } from '@/services/groups/requests/group-types';
import { b64ToBytes } from '@/services/store/bytes';
import { openAnnouncement, unpackAnnounceEnc } from './announcement-envelope';
import * as announcements from './announcement-state';

interface AnnouncementReaderPorts {
  announcements: {
    getAnnouncementKey(did: Did, groupId: string): Promise<EpochKey | null>;
    putAnnouncementKey(did: Did, groupId: string, key: EpochKey): Promise<void>;
    setAnnouncement(groupId: string, state: AnnouncementState, did: Did): void;
  };
  loadGroupKeyRing(did: Did, groupId: string): Promise<GroupKeyRing>;
}

/** Of the group, as the store has it. */
export type AnnouncedRecord = Partial<Pick<GroupInfo, 'announcementEnc' | 'metaVersion'>>;

/** The epoch of a group without a readable envelope. */
export const NOT_SEALED = -1;

const NONE = new Uint8Array();

/**
 * Reads the announcements in the records of groups. It keeps the key of each, so that members who came
 * later can be given that alone.
 */
export function createAnnouncementReader({
  announcements,
  loadGroupKeyRing,
}: AnnouncementReaderPorts) {
  /** As it came last, by group. Empty where there is no announcement. */
  const envelopes = new Map<string, Uint8Array>();

  const envelopeOf = (groupId: string) => unpackAnnounceEnc(envelopes.get(groupId) ?? NONE);

  async function read(did: Did, groupId: string, enc: string, metaVersion: number) {
    const ring = await loadGroupKeyRing(did, groupId);
    const kept = await announcements.getAnnouncementKey(did, groupId);
    const bytes = b64ToBytes(enc);
    envelopes.set(groupId, bytes);

    const keyOf = (epoch: number) => (kept?.epoch === epoch ? kept.key : null);
    const plain = openAnnouncement(bytes, groupId, (epoch) => ring.get(epoch), keyOf);
    announcements.setAnnouncement(groupId, { hasEnc: true, plain, metaVersion }, did);

    const envelope = unpackAnnounceEnc(bytes);
    if (!envelope) return NOT_SEALED;
    const { ver, keyEpoch: epoch } = envelope;
    const groupKey = ring.get(epoch);
    if (plain && ver === 2 && groupKey && kept?.epoch !== epoch) {
      const key = announcementKey(groupKey, groupId, epoch);
      await announcements.putAnnouncementKey(did, groupId, { epoch, key });
    }
    return epoch;
  }

  return {
    /** Gives the epoch under which it is sealed. Never fails. */
    async applyAnnouncement(did: Did, groupId: string, record: AnnouncedRecord): Promise<number> {
      const { announcementEnc, metaVersion = 0 } = record;
      if (!announcementEnc) {
        envelopes.set(groupId, NONE);
        announcements.setAnnouncement(groupId, { hasEnc: false, plain: null, metaVersion }, did);
        return NOT_SEALED;
      }
      try {
        return await read(did, groupId, announcementEnc, metaVersion);
      } catch (error) {
        logFailure(`[announce] 解公告出错 group=${groupId.slice(0, 8)}`)(error);
        announcements.setAnnouncement(groupId, { hasEnc: true, plain: null, metaVersion }, did);
        return NOT_SEALED;
      }
    },

    /** 0: there is no announcement. Undefined: nobody has looked yet. */
    announcementEnvelopeVersion: (groupId: string): 0 | 1 | 2 | undefined =>
      envelopes.has(groupId) ? (envelopeOf(groupId)?.ver ?? 0) : undefined,

    /** For members who can't read the announcement with the keys that they get. */
    async announcementKeyToShare(did: Did, groupId: string): Promise<EpochKey | null> {
      const kept = await announcements.getAnnouncementKey(did, groupId);
      if (!kept || !envelopes.has(groupId)) return kept;
      const envelope = envelopeOf(groupId);
      return envelope?.ver === 2 && envelope.keyEpoch === kept.epoch ? kept : null;
    },

    /** Whether the key was taken: one that doesn't open the announcement is none. */
    async acceptAnnouncementKey(
      did: Did,
      groupId: string,
      epoch: number,
      key: Uint8Array,
    ): Promise<boolean> {
      const bytes = envelopes.get(groupId);
      if (bytes?.length === 0) return false;
      if (bytes) {
        const envelope = unpackAnnounceEnc(bytes);
        const isFor = envelope?.ver === 2 && envelope.keyEpoch === epoch;
        const [groupKeyOf, announcementKeyOf] = [() => null, () => key];
        if (!isFor || !openAnnouncement(bytes, groupId, groupKeyOf, announcementKeyOf)) {
          const group = groupId.slice(0, 8);
          console.warn(`[announce] 交来的公告钥开不了当前公告,不收 group=${group} epoch=${epoch}`);
          return false;
        }
      } else if ((await announcements.getAnnouncementKey(did, groupId))?.epoch === epoch) {
        return true;
      }
      await announcements.putAnnouncementKey(did, groupId, { epoch, key });
      return true;
    },
  };
}

export const {
  applyAnnouncement,
  announcementEnvelopeVersion,
  announcementKeyToShare,
  acceptAnnouncementKey,
} = createAnnouncementReader({ announcements, loadGroupKeyRing });
