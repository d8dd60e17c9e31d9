import { logFailure } from './errors';

/**
 * Keeps a list of listeners. If one throws, the error is logged and the others are still called.
 */
export function createListeners<Values extends unknown[]>(failureText: string) {
  const listeners = new Set<(...values: Values) => void>();

  return {
    /** Returns the function that removes the listener. */
    add(listener: (...values: Values) => void): () => void {
      // If the same function is added twice, each entry can be removed separately.
      const entry = (...values: Values) => listener(...values);
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },

    /** Calls the current listeners. One that is removed by another during the call is skipped. */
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
