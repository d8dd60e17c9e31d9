/** Runs the tasks of one key one after another, like `createQueue`, and those of others beside them. */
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
