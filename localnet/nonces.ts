import { FRESHNESS } from './verify.ts';

/** Remembers the random numbers of signed requests for as long as their signing time is fresh. */
export function createNonces(now: () => number) {
  const seenMs = new Map<string, number>();

  return {
    /** False when it came before. */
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
