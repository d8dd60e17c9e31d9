import { holdSessionsOf } from '@/services/e2ee/ratchet-store';

interface LockOptions {
  /** Goes before everything that doesn't say so. */
  priority?: 'high' | undefined;
  /** The identity key of the own device whose sessions the task works with. */
  ikPub?: string | undefined;
}

const urgent: (() => Promise<void>)[] = [];
const normal: (() => Promise<void>)[] = [];
let isHeld = false;

/**
 * Runs one task at a time. Whatever reads a ratchet session, moves it on and saves it belongs in
 * here, for whoever works with a copy that another has moved on breaks the session for good.
 *
 * A task may wait neither for another one in here, which could never start, nor for anything that
 * could in turn wait for the lock, such as a send, a call or a change of the identity.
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

/** For a long task, which may then end early and come again for the rest. */
export const isUrgentWaiting = (): boolean => urgent.length > 0;

async function runAll(): Promise<void> {
  isHeld = true;
  for (let job = takeNext(); job; job = takeNext()) await job();
  isHeld = false;
}

const takeNext = () => urgent.shift() ?? normal.shift();
