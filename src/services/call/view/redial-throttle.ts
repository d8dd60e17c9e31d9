export const REDIAL_REFILL_MS = 3000;
export const REDIAL_BURST = 2;

export type RedialThrottle = ReturnType<typeof createRedialThrottle>;

/** Limits calls to the same person: `burst` calls at once, then one for each `refillMs`. */
export function createRedialThrottle({ refillMs = REDIAL_REFILL_MS, burst = REDIAL_BURST } = {}) {
  /** For each person: the time from which the user may again make `burst` calls at once. */
  const freeAt = new Map<string, number>();
  const allowanceMs = (burst - 1) * refillMs;

  return {
    /** Whether the user may call this person now. Call `note` when the call is really placed. */
    check(peer: string, now: number): { ok: true } | { ok: false; waitMs: number } {
      const waitMs = (freeAt.get(peer) ?? now) - allowanceMs - now;
      return waitMs <= 0 ? { ok: true } : { ok: false, waitMs };
    },

    note(peer: string, now: number): void {
      freeAt.set(peer, Math.max(now, freeAt.get(peer) ?? now) + refillMs);
    },

    reset: (): void => freeAt.clear(),
  };
}

/**
 * Limits how often the user can call the same person. Always pass canonical DIDs, because a
 * person's DID can be written in several ways.
 */
export const redialThrottle = createRedialThrottle();
