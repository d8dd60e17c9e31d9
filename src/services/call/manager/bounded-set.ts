import { SEEN_EVENTS_CAPACITY } from './call-manager-limits';

/** Remembers the newest: with every further one the oldest goes. */
export function createBoundedSet(capacity = SEEN_EVENTS_CAPACITY) {
  const values = new Set<string>();

  return {
    has: (value: string): boolean => values.has(value),

    add(value: string): void {
      const [oldest] = values;
      if (oldest !== undefined && values.size >= capacity && !values.has(value)) {
        values.delete(oldest);
      }
      values.add(value);
    },

    clear: (): void => values.clear(),
  };
}
