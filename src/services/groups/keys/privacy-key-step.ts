import type { Did } from '@/lib/did';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

// Stores the epoch after which this device derives the next keys of a private group itself when
// somebody joins.

const keyOf = (did: Did, groupId: string): string => `privacy-key-step.${did}.${groupId}`;

/**
 * The epoch after which this device may derive each next group key from the one before. Null while
 * it must not.
 */
export async function readPrivacyKeyStep(did: Did, groupId: string): Promise<number | null> {
  const stored = await kvGet(keyOf(did, groupId));
  // Earlier versions of the app stored `true`, which stands for the group's first epoch.
  if (stored === true) return 1;
  return typeof stored === 'number' ? stored : null;
}

export const setPrivacyKeyStep = (did: Did, groupId: string, epoch: number): Promise<void> =>
  kvSet(keyOf(did, groupId), epoch);

export const clearPrivacyKeyStep = (did: Did, groupId: string): Promise<void> =>
  kvRemove(keyOf(did, groupId));
