import { bytesToHex } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { kvGet, kvSet } from '@/state/persist';

interface AdmissionsPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
}

/** Remembers invites that were answered or used, so that they don't ring again after a restart. */
export function createConferenceAdmissions({ kvGet, kvSet }: AdmissionsPorts) {
  const inTurn = createQueue();
  /** The signed-in identity, or "" if there is none. */
  let account: Did = '';
  let consumed = new Set<string>();

  const storageKey = (): string => `conference-consumed:v1:${account}`;

  const keyOf = (meetingId: string, inviteId?: Uint8Array): string =>
    inviteId?.length ? `${meetingId}:${bytesToHex(inviteId)}` : meetingId;

  return {
    /** Loads which of an identity's invites must not ring again. An empty `did` unloads them. */
    async restoreConferenceAdmissions(did: Did): Promise<void> {
      account = did;
      consumed = new Set();
      if (!did) return;
      const key = storageKey();
      try {
        const saved = await inTurn(() => kvGet(key)).catch(nothingIfDamaged);
        if (account !== did || !Array.isArray(saved)) return;
        consumed = new Set(saved.filter((entry) => typeof entry === 'string'));
      } catch (error) {
        logFailure('[conference-admission] restore failed')(error);
        throw error;
      }
    },

    conferenceAdmissionConsumed: (meetingId: string, inviteId?: Uint8Array): boolean =>
      consumed.has(keyOf(meetingId, inviteId)),

    /** Marks an invite as used, so that it doesn't ring again. Resolves when that is saved. */
    async consumeConferenceAdmission(meetingId: string, inviteId?: Uint8Array): Promise<void> {
      if (!account) throw new Error('conference admission account unavailable');
      consumed.add(keyOf(meetingId, inviteId));
      const [key, all] = [storageKey(), [...consumed]];
      try {
        await inTurn(() => kvSet(key, all));
      } catch (error) {
        logFailure('[conference-admission] persist failed')(error);
        throw error;
      }
    },
  };
}

export const {
  restoreConferenceAdmissions,
  conferenceAdmissionConsumed,
  consumeConferenceAdmission,
} = createConferenceAdmissions({
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
});
