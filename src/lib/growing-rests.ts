import { nowMonotonic } from './monotonic-clock';
import { growingPause } from './wait';

/** Remembers what has to rest before it is tried again, twice as long each time. */
export function createGrowingRests<Key>(firstMs: number, longestMs: number) {
  const rests = new Map<Key, { times: number; until: number }>();
  return {
    /** How long this still has to rest. 0 if it needn't. */
    restLeftMs: (key: Key): number => Math.max(0, (rests.get(key)?.until ?? 0) - nowMonotonic()),

    beginRest(key: Key): void {
      const { times } = rests.get(key) ?? { times: 0 };
      const until = nowMonotonic() + growingPause(times, firstMs, longestMs);
      rests.set(key, { times: times + 1, until });
    },

    /** Ends the rest. The next one is short again. */
    forget: (key: Key): void => void rests.delete(key),
  };
}
