import { createSnapshot } from '@/lib/snapshot';
import { kvGet, kvSet } from './persist';

/** A setting of this phone. All identities on it share it. */
export function createStoredChoice<Value extends string>(
  key: string,
  values: readonly Value[],
  initial: Value,
) {
  const choice = createSnapshot(initial);

  return {
    get: choice.get,
    subscribe: choice.subscribe,
    reset: () => choice.set(initial),

    /** Loads the stored value. Fails if it can't be read. */
    async hydrate(): Promise<void> {
      const before = choice.get();
      const stored = await kvGet(key);
      const value = values.find((known) => known === stored);
      // The user may have changed the setting while it was being read.
      if (value && value !== before && choice.get() === before) choice.set(value);
    },

    /**
     * Applies the value immediately. Fails if it can't be stored. The next start then uses the
     * former value.
     */
    async set(value: Value): Promise<void> {
      if (value === choice.get()) return;
      choice.set(value);
      await kvSet(key, value);
    },
  };
}
