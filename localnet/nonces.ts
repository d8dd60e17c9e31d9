import { FRESHNESS } from './verify.ts';

/**
 * Remembers the random numbers of signed requests, so that a repeated request is refused. Numbers
 * are forgotten once the request would be refused for its age.
 */
export function createNonces(now: () => number) {
  const seenMs = new Map<string, number>();

  return {
    /** Returns false if the number was used before. */
    use(nonce: string): boolean {
      for (const [old, at] of seenMs) {
        if (now() - at <= 2 * FRESHNESS) break;
        seenMs.delete(old);
      }
      if (seenMs.has(nonce)) return false;
      seenMs.set(nonce, now());
      return true;
    },
  };
}
