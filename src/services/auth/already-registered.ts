import type { RecoveryOutcome } from '@/services/identity/backup/recovery';

export type FoundSession = Exclude<RecoveryOutcome, null | 'revoked'>;

/** Whether a sign-in has an identity that lives. A revoked one makes room for a new one. */
export const isAlreadyRegistered = (
  outcome: RecoveryOutcome | undefined,
): outcome is FoundSession => typeof outcome === 'object' && outcome !== null;
