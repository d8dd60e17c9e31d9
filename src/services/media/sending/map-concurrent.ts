import { CodedError } from '@/lib/errors';

/**
 * Works on a limited number of items at once. The results have the order of the items. After a
 * failure no further items are started, and the promise rejects when the running ones have ended.
 */
export async function mapConcurrent<Item, Result>(
  items: readonly Item[],
  concurrency: number,
  work: (item: Item, index: number) => Promise<Result>,
): Promise<Result[]> {
  if (!Number.isSafeInteger(concurrency) || concurrency < 1) {
    throw new CodedError('INVALID_CONCURRENCY');
  }
  const results: Result[] = [];
  const left = items.entries();
  let hasFailed = false;
  const lane = async () => {
    while (!hasFailed) {
      const { value, done } = left.next();
      if (done) return;
      const [index, item] = value;
      try {
        results[index] = await work(item, index);
      } catch (error) {
        hasFailed = true;
        throw error;
      }
    }
  };
  const lanes = Array.from({ length: Math.min(concurrency, items.length) }, lane);
  const failure = (await Promise.allSettled(lanes)).find(({ status }) => status === 'rejected');
  if (failure) throw (failure as PromiseRejectedResult).reason;
  return results;
}
