import type { Did } from '@/lib/did';
import { inParallel } from '@/lib/in-parallel';

const AT_ONCE = 6;

/**
 * Looks up the stores of several identities. The text is empty for those whose store can't be
 * found. Only a few look-ups run at a time, because a list can have hundreds, and a text or call
 * that begins meanwhile would have to wait for them.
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
