import { hasBoosts, isDbKeyBoosted } from './db-boost';

const SLOW_RUN_MS = 1000;
const SLOW_WAIT_MS = 3000;

interface Entry {
  run(): Promise<void>;
  /**
   * The peer's DID or the conversation id that the task is for. `boostDbKey` lets tasks with a
   * certain key run first.
   */
  key: string | undefined;
  queuedAt: number;
}

/**
 * Runs the database tasks one at a time, beginning with those that `boostDbKey` has put first. A
 * task must not wait for another task of the queue, or both wait forever.
 */
export function createDbQueue() {
  const entries: Entry[] = [];
  let busy = false;

  function dbWrite<T>(task: () => Promise<T>, key?: string): Promise<T> {
    return new Promise((resolve, reject) => {
      const run = async () => {
        try {
          resolve(await task());
        } catch (error) {
          reject(error);
        }
      };
      entries.push({ run, key, queuedAt: performance.now() });
      void drain();
    });
  }

  async function drain(): Promise<void> {
    if (busy) return;
    busy = true;
    for (let entry = takeNext(); entry; entry = takeNext()) {
      const start = performance.now();
      await entry.run();
      warnIfSlow(entry, start);
    }
    busy = false;
  }

  function takeNext(): Entry | undefined {
    const boosted = hasBoosts() ? entries.findIndex(({ key }) => key && isDbKeyBoosted(key)) : -1;
    return entries.splice(Math.max(boosted, 0), 1)[0];
  }

  return dbWrite;
}

function warnIfSlow({ key, queuedAt }: Entry, start: number): void {
  const run = Math.round(performance.now() - start);
  const wait = Math.round(start - queuedAt);
  if (run > SLOW_RUN_MS || wait > SLOW_WAIT_MS)
    console.warn(`[db-slow] run=${run}ms wait=${wait}ms owner=${key ? 'peer' : 'none'}`);
}
