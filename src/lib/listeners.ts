import { logFailure } from './errors';

/** Those who want to hear of something. One that fails is logged, and the others still hear of it. */
export function createListeners<Values extends unknown[]>(failureText: string) {
  const listeners = new Set<(...values: Values) => void>();

  return {
    /** Returns how to take it away again. */
    add(listener: (...values: Values) => void): () => void {
      // The same function may come twice, and each time has an end of its own.
      const entry = (...values: Values) => listener(...values);
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },

    /** Reaches those who are there now, but for those whom another takes away meanwhile. */
    tell(...values: Values): void {
      for (const listener of [...listeners]) {
        if (!listeners.has(listener)) continue;
        try {
          listener(...values);
        } catch (error) {
          logFailure(failureText)(error);
        }
      }
    },

    clear: (): void => listeners.clear(),
  };
}
