import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import type { createQueue } from '@/lib/queue';
import { receivedDids } from '@/lib/received-values';
import { whileCurrent } from '@/lib/while-current';
import type { AccountLifecycleDeps } from './account-session';

const KEY = 'auth.leftovers.v1';

/**
 * Awaits a step of deleting an identity's data from this device. Ends the deletion after that step
 * if the identity has signed in again.
 */
export type DeletionStep = <T>(work: Promise<T>) => Promise<T>;

/** Keeps a list of identities whose deletion has begun but may not be complete. */
export function createLeftovers(
  kv: AccountLifecycleDeps['kv'],
  inTurn: ReturnType<typeof createQueue>,
) {
  const signIns = new Map<DidHex, number>();
  const signInsOf = (did: Did): number => signIns.get(didHex(did)) ?? 0;

  const read = async (): Promise<Did[]> => receivedDids(await kv.get(KEY).catch(nothingIfDamaged));

  const note = (did: Did, areThere: boolean): Promise<void> =>
    inTurn(async () => {
      const noted = await read();
      const others = noted.filter((other) => didHex(other) !== didHex(did));
      if (!areThere && others.length === noted.length) return;
      const dids = areThere ? [...others, did] : others;
      await (dids.length > 0 ? kv.set(KEY, dids) : kv.remove(KEY));
    }).catch(logFailure('[accounts] leftovers not noted', { did }));

  return {
    list: (): Promise<Did[]> => inTurn(read),

    /**
     * Stops deleting an identity's data from this device. Call this when the identity signs in
     * again.
     */
    keep(did: Did): Promise<void> {
      signIns.set(didHex(did), signInsOf(did) + 1);
      return note(did, false);
    },

    /**
     * Keeps the identity on the list of unfinished deletions while `work` runs. If the app is
     * closed or the work fails, the identity stays on it, and the next start continues the
     * deletion.
     */
    whileNoted: (did: Did, work: (step: DeletionStep) => Promise<void>) =>
      whileCurrent(
        () => signInsOf(did),
        async (step) => {
          await step(note(did, true));
          await work(step);
          await note(did, false);
        },
      ),
  };
}
