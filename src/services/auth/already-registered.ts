import type { RecoveryOutcome } from '@/services/identity/backup/recovery';

export type FoundSession = Exclude<RecoveryOutcome, null | string>;

/**
 * Whether the sign-in belongs to an active identity. After an identity was revoked, the sign-in can
 * be used for a new one.
 */
export const isAlreadyRegistered = (
  outcome: RecoveryOutcome | undefined,
): outcome is FoundSession => typeof outcome === 'object' && outcome !== null;
