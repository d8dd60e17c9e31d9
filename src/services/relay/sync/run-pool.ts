import { inParallel } from '@/lib/in-parallel';

/** How many peers are pulled at once, and how many groups beside them. */
export const SYNC_CONCURRENCY = 5;

/** One that fails doesn't hold up the others; whoever cares logs it in the task. */
export const runPool = <Item>(
  items: readonly Item[],
  concurrency: number,
  task: (item: Item) => Promise<unknown>,
): Promise<void> => inParallel(concurrency, items, (item) => task(item).catch(() => {}));
