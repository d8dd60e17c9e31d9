/**
 * Runs tasks with the same key one after another, like `createQueue`. Tasks with different keys run
 * at the same time.
 */
export function createKeyedQueue() {
  const last = new Map<string, Promise<unknown>>();

  return function run<T>(key: string, task: () => Promise<T>): Promise<T> {
    const result = (last.get(key) ?? Promise.resolve()).then(task);
    const end = () => {
      if (last.get(key) === settled) last.delete(key);
    };
    const settled: Promise<unknown> = result.then(end, end);
    last.set(key, settled);
    return result;
  };
}
