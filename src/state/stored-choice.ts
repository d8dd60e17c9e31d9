import { createSnapshot } from '@/lib/snapshot';
import { kvGet, kvSet } from './persist';

/** A setting of this phone, the same for all identities on it. */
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

    /** Takes over what was chosen earlier. Fails with the reading. */
    async hydrate(): Promise<void> {
      const before = choice.get();
      const stored = await kvGet(key);
      const value = values.find((known) => known === stored);
      // Somebody may have chosen while it was read.
      if (value && value !== before && choice.get() === before) choice.set(value);
    },

    /** Holds at once. Fails with the writing, and then holds until the app ends. */
    async set(value: Value): Promise<void> {
      if (value === choice.get()) return;
      choice.set(value);
      await kvSet(key, value);
    },
  };
}
