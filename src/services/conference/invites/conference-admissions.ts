import { bytesToHex } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { kvGet, kvSet } from '@/state/persist';

interface AdmissionsPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
}

/** Which invites to meetings are used up: answered, declined or joined, also before a restart. */
export function createConferenceAdmissions({ kvGet, kvSet }: AdmissionsPorts) {
  const inTurn = createQueue();
  /** Empty for none. */
  let account: Did = '';
  let consumed = new Set<string>();

  const storageKey = (): string => `conference-consumed:v1:${account}`;

  const keyOf = (meetingId: string, inviteId?: Uint8Array): string =>
    inviteId?.length ? `${meetingId}:${bytesToHex(inviteId)}` : meetingId;

  return {
    /** From now on it is about that identity, or with an empty text about none. */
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

    /** Counts at once, and resolves when it is stored. */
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
