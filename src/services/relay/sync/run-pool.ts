import { inParallel } from '@/lib/in-parallel';

/**
 * How many pulls run at the same time. Known peers, strangers and groups are counted separately.
 */
export const SYNC_CONCURRENCY = 5;

/**
 * Runs a task for each item. A failed task doesn't stop the others, and has to log its own error.
 */
export const runPool = <Item>(
  items: readonly Item[],
  concurrency: number,
  task: (item: Item) => Promise<unknown>,
): Promise<void> => inParallel(concurrency, items, (item) => task(item).catch(() => {}));
