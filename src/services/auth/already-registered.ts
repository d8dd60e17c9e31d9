import type { RecoveryOutcome } from '@/services/identity/backup/recovery';

export type FoundSession = Exclude<RecoveryOutcome, null | string>;

/**
 * Whether the account or wallet that the user signed in with has an active identity. If its
 * identity was revoked, it can be used for a new one.
 */
export const isAlreadyRegistered = (
  outcome: RecoveryOutcome | undefined,
): outcome is FoundSession => typeof outcome === 'object' && outcome !== null;
