import type { Did } from '@/lib/did';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

// Above this epoch, members of a private group step from key to key by themselves whenever somebody
// joins. Every key that was drawn anew moves it.

const keyOf = (did: Did, groupId: string): string => `privacy-key-step.${did}.${groupId}`;

/** Null while nobody may step. */
export async function readPrivacyKeyStep(did: Did, groupId: string): Promise<number | null> {
  const stored = await kvGet(keyOf(did, groupId));
  // Earlier versions only knew that a group begins with its first epoch.
  if (stored === true) return 1;
  return typeof stored === 'number' ? stored : null;
}

export const setPrivacyKeyStep = (did: Did, groupId: string, epoch: number): Promise<void> =>
  kvSet(keyOf(did, groupId), epoch);

export const clearPrivacyKeyStep = (did: Did, groupId: string): Promise<void> =>
  kvRemove(keyOf(did, groupId));
