import { canonicalDid, type Did } from '@/lib/did';
import type { SfuKeyProvider } from '@/platform/calls/sfu-media';
import {
  decodeMeetingId,
  deriveSframeBaseKey,
  deriveSframeSender,
  deriveSframeSenderKey,
  encodeMeetingId,
  generateMeetingId,
  generateMeetingSecret,
  type SframeSenderKey,
  sframeKeyIndex,
} from '@/services/crypto/meeting-keys';
import { didOfIdentity, isDeviceIdentity } from './participant-identity';

/**
 * How many generations of a meeting's keys are kept. Frames of an older generation may still arrive
 * after a change.
 *
 * Each generation has one secret, from which all participants derive the same key for each sender:
 *
 *   secret, meeting id → base key ─ canonical DID → sender key
 *   generation → key index, which each frame names
 */
export const MAX_ACTIVE_GENERATIONS = 16;

/** Whether group meetings get a new secret while they run. */
export const MMS_ROTATION_ENABLED: boolean = false;

export interface MeetingSecret {
  mms: Uint8Array;
  meetingId: Uint8Array;
  meetingIdStr: string;
}

export const meetingIdBytes = (meetingId: string): Uint8Array => decodeMeetingId(meetingId);

export type MediaCrypto = ReturnType<typeof createMediaCrypto>;

/** The media keys of one call or meeting. Overwrites the secrets it gets, so pass copies. */
export function createMediaCrypto() {
  /** The newest secrets of the meeting, the oldest first. Each new secret gets a higher number. */
  const secrets = new Map<number, Uint8Array>();

  function remember(generation: number, mms: Uint8Array): void {
    secrets.set(generation, mms);
    for (const oldest of secrets.keys()) {
      if (secrets.size <= MAX_ACTIVE_GENERATIONS) return;
      secrets.delete(oldest);
      console.warn(
        `[media-crypto] 活跃密钥代数超过上限 ${MAX_ACTIVE_GENERATIONS},已移除第 ${oldest} 代。` +
          '媒体端的密钥环同时丢弃该代,仍在途的旧帧将无法解密(画面会冻结)',
      );
    }
  }

  /** Returns the media key of each sender. The keys of the map are canonical DIDs. */
  function senderKeys(
    mms: Uint8Array,
    meetingId: Uint8Array,
    dids: readonly Did[],
    generation: number,
  ): Map<Did, SframeSenderKey> {
    const baseKey = deriveSframeBaseKey(mms, meetingId);
    const keyIndex = sframeKeyIndex(generation);
    const owners = new Set(dids.map(canonicalDid));
    return new Map(
      [...owners].map((did) => [did, { key: deriveSframeSenderKey(baseKey, did), keyIndex }]),
    );
  }

  return {
    /**
     * Creates the id and the secret of a new meeting. To store the secret, call `remember` or
     * `rekey`.
     */
    newMeetingSecret(): MeetingSecret {
      const meetingId = generateMeetingId();
      return { mms: generateMeetingSecret(), meetingId, meetingIdStr: encodeMeetingId(meetingId) };
    },

    newMms: generateMeetingSecret,

    senderKey: (
      mms: Uint8Array,
      meetingId: Uint8Array,
      did: Did,
      generation: number,
    ): SframeSenderKey => deriveSframeSender(mms, meetingId, canonicalDid(did), generation),

    senderKeys,

    /**
     * Sets the media key of one sender. `identity` is the sender's name in the room, which may also
     * name their device.
     */
    async inject(
      keyProvider: Pick<SfuKeyProvider, 'setKey'>,
      ownerDid: Did,
      { key, keyIndex }: SframeSenderKey,
      identity: string = ownerDid,
    ): Promise<void> {
      const did = canonicalDid(ownerDid);
      if (canonicalDid(didOfIdentity(identity)) !== did) {
        throw new Error('participant identity does not belong to the key owner');
      }
      const device = isDeviceIdentity(identity) ? identity.slice(identity.indexOf('#')) : '';
      const participant = did + device;
      console.log('[mediacrypto]', participant, keyIndex);
      await keyProvider.setKey(participant, key, keyIndex);
    },

    /** Stores a new secret, and sets the keys that all senders derive from it. */
    async rekey(
      keyProvider: Pick<SfuKeyProvider, 'setKey'>,
      mms: Uint8Array,
      meetingId: Uint8Array,
      dids: readonly Did[],
      generation: number,
    ): Promise<void> {
      remember(generation, mms);
      for (const [did, { key, keyIndex }] of senderKeys(mms, meetingId, dids, generation)) {
        await keyProvider.setKey(did, key, keyIndex);
      }
    },

    remember,

    mmsOf: (generation: number): Uint8Array | undefined => secrets.get(generation),

    activeGenerations: (): number[] => [...secrets.keys()],

    /**
     * Overwrites a secret of the meeting with zeros. It isn't removed, so `mmsOf` then returns the
     * zeros.
     */
    retireGeneration(generation: number): void {
      const mms = secrets.get(generation);
      if (!mms) return;
      mms.fill(0);
      console.warn(`[media-crypto] 第 ${generation} 代密钥已退役`);
    },

    clear(): void {
      for (const mms of secrets.values()) mms.fill(0);
      secrets.clear();
    },
  };
}
