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
 * A meeting has a secret for each generation of its keys. From it every participant derives the same
 * key for each sender:
 *
 *   secret, meeting id → base key ─ canonical DID → sender key
 *   generation → key index, which each frame names
 *
 * Frames of the last generation may still be under way when the next begins, so a few are kept.
 */
export const MAX_ACTIVE_GENERATIONS = 16;

/** Group meetings keep the secret that they began with. */
export const MMS_ROTATION_ENABLED: boolean = false;

export interface MeetingSecret {
  mms: Uint8Array;
  meetingId: Uint8Array;
  meetingIdStr: string;
}

export const meetingIdBytes = (meetingId: string): Uint8Array => decodeMeetingId(meetingId);

export type MediaCrypto = ReturnType<typeof createMediaCrypto>;

/** The keys of one call or meeting. It owns the secrets that it is given, and overwrites them. */
export function createMediaCrypto() {
  /** By generation, the oldest first. */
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

  /** By canonical DID. */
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
    /** Remembers nothing. */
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

    /** Without an identity, the owner's key counts for the DID alone. */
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

    /** Moves everybody to a new secret. */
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

    /** Its place in the window stays, so that it is still known as used. */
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
