import type { Did } from '@/lib/did';
import { inParallel } from '@/lib/in-parallel';

const AT_ONCE = 6;

/**
 * The store of each of them, empty where nobody can tell. A few at a time: a list can have hundreds, and
 * a text or a call that begins meanwhile would wait behind them.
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
