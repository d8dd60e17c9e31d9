import { SEEN_EVENTS_CAPACITY } from './call-manager-limits';

/** A set that drops its oldest entry when it is full. */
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

    delete: (value: string): boolean => values.delete(value),
    clear: (): void => values.clear(),
  };
}
