import type { Did } from '@/lib/did';
import { inParallel } from '@/lib/in-parallel';

const AT_ONCE = 6;

/**
 * Looks up the store of each identity. Gives "" for those whose store can't be found. Only a few
 * look-ups run at a time, so that a text or call needn't wait for hundreds of them.
 */
export async function storesOf(
  dids: readonly Did[],
  resolveStoreForDid: (did: Did) => Promise<string>,
): Promise<string[]> {
  const stores = dids.map(() => '');
  await inParallel(AT_ONCE, [...dids.entries()], async ([place, did]) => {
    stores[place] = await resolveStoreForDid(did).catch(() => '');
  });
  return stores;
}
