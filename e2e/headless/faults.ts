import { keyValue } from '@/platform/key-value';
import { secureStore } from '@/platform/secure-store';
import { getAccountDb } from '@/state/db/account-db';

// What goes wrong on a phone.

/** From now on the phone's clock is so far ahead of the time. */
export function setClockAhead(ms: number): void {
  const now = Date.now;
  Date.now = () => now() + ms;
}

/** Ends the process as the system does, without a word, just before so many more writes. */
export function stopAtWrite(writes: number): void {
  let left = writes;
  for (const [store, names] of [
    [keyValue, ['setItem', 'removeItem']],
    [secureStore, ['setItem', 'removeItem']],
    [getAccountDb(), ['runAsync', 'execAsync']],
  ] as [object, string[]][]) {
    for (const name of names) {
      const write = Reflect.get(store, name);
      Reflect.set(store, name, (...args: unknown[]) => {
        left -= 1;
        if (left === 0) process.kill(process.pid, 'SIGKILL');
        return write.apply(store, args);
      });
    }
  }
}
