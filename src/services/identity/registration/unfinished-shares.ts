import { logFailure } from '@/lib/errors';
import type { ShamirShare } from '@/services/crypto';
import { type ShareHash, shareHash } from '@/services/identity/backup/older-key';
import { b64ToHex } from '@/services/store/bytes';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

// This file remembers which key shares this phone has sent to the threshold nodes for identities
// that it hasn't registered yet. If the app ends meanwhile, the next sign-up may replace these
// shares. It would otherwise take them for those of an older identity, and ask the user about it.

/** `index` is the name of a sign-in's backup in base64. */
const keyOf = (index: string) => `identity.unfinished.v1.${b64ToHex(index)}`;

export const unfinishedShares = async (index: string): Promise<ShareHash[]> =>
  ((await kvGet(keyOf(index)).catch(logFailure('[register] unfinished shares not read:'))) as
    | ShareHash[]
    | undefined) ?? [];

/** Call this before the shares are sent. */
export async function noteShares(index: string, shares: readonly ShamirShare[]): Promise<void> {
  // Shares of an earlier attempt may still be on some of the nodes.
  const noted = [...(await unfinishedShares(index)), ...shares.map(shareHash)];
  await kvSet(keyOf(index), noted).catch(logFailure('[register] unfinished shares not noted:'));
}

/**
 * Call this before the identity is registered. From then on, its shares must not be replaced
 * without a question, so a failure has to end the registration.
 */
export const forgetShares = (index: string): Promise<void> => kvRemove(keyOf(index));
