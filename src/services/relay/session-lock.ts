import { holdSessionsOf } from '@/services/e2ee/ratchet-store';

interface LockOptions {
  /** Tasks with this priority run before all others. */
  priority?: 'high' | undefined;
  /**
   * This device's own `ik` for the identity whose sessions the task uses, even if the user switches
   * to another identity meanwhile.
   */
  ikPub?: string | undefined;
}

const urgent: (() => Promise<void>)[] = [];
const normal: (() => Promise<void>)[] = [];
let isHeld = false;

/**
 * Runs one task at a time. Use it for everything that reads a ratchet session, changes it and saves
 * it. If two tasks changed copies of the same session, the session would be broken for good. A task
 * must not wait for another one in this lock, which could never start. It must not wait for
 * anything that may need the lock either, such as sending, a call or a sign-in.
 */
export function withSessionLock<T>(
  task: () => Promise<T>,
  { priority, ikPub }: LockOptions = {},
): Promise<T> {
  return new Promise<T>((resolve, reject) => {
    const queue = priority === 'high' ? urgent : normal;
    queue.push(async () => {
      try {
        resolve(await (ikPub ? holdSessionsOf(ikPub, task) : task()));
      } catch (error) {
        reject(error);
      }
    });
    if (!isHeld) void runAll();
  });
}

/**
 * Whether something urgent waits for the lock. A long task should then end early, and do the rest
 * in another turn.
 */
export const isUrgentWaiting = (): boolean => urgent.length > 0;

async function runAll(): Promise<void> {
  isHeld = true;
  for (let job = takeNext(); job; job = takeNext()) await job();
  isHeld = false;
}

const takeNext = () => urgent.shift() ?? normal.shift();
