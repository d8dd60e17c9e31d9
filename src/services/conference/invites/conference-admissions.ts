import { bytesToHex } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { NOBODY } from '@/lib/received-values';
import { kvGet, kvSet } from '@/state/persist';
import type { GroupMeetingInvite } from './group-invites';

/**
 * How many answered invites are saved, so that they don't ring again. Older ones have expired
 * anyway.
 */
const SAVED = 100;

type Invite = Pick<GroupMeetingInvite, 'meetingId' | 'sfuApiUrl' | 'inviteWindow'>;

interface AdmissionsPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
}

/**
 * Remembers invites that the user has accepted on any device, or declined in a notification before
 * they arrived, so that they don't ring after a restart.
 */
export function createConferenceAdmissions({ kvGet, kvSet }: AdmissionsPorts) {
  const inTurn = createQueue();
  /** The signed-in identity. */
  let account: Did = NOBODY;
  let consumed = new Set<string>();

  const storageKey = (): string => `conference-consumed:v1:${account}`;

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

    conferenceAdmissionConsumed: (invite: Invite): boolean => consumed.has(keyOf(invite)),

    /** Marks an invite as used, so that it doesn't ring again. Resolves when that is saved. */
    async consumeConferenceAdmission(invite: Invite): Promise<void> {
      if (!account) throw new Error('conference admission account unavailable');
      consumed.add(keyOf(invite));
      const [key, all] = [storageKey(), [...consumed].slice(-SAVED)];
      try {
        await inTurn(() => kvSet(key, all));
      } catch (error) {
        logFailure('[conference-admission] persist failed')(error);
        throw error;
      }
    },
  };
}

/**
 * Names an invite in the list of used ones. The name contains the media server. Otherwise a member
 * of the meeting could send a copy of the invite that names a server of their own, and once the
 * copy counts as used, the real invite wouldn't ring.
 */
const keyOf = ({ meetingId, sfuApiUrl = '', inviteWindow }: Invite): string =>
  [meetingId, bytesToHex(inviteWindow?.inviteId ?? new Uint8Array()), sfuApiUrl].join(' ');

export const {
  restoreConferenceAdmissions,
  conferenceAdmissionConsumed,
  consumeConferenceAdmission,
} = createConferenceAdmissions({ kvGet, kvSet });
