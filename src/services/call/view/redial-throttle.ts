export const REDIAL_REFILL_MS = 3000;
export const REDIAL_BURST = 2;

export type RedialThrottle = ReturnType<typeof createRedialThrottle>;

/** Lets nobody make another's phone ring without end: some calls at once, then one for each refill. */
export function createRedialThrottle({ refillMs = REDIAL_REFILL_MS, burst = REDIAL_BURST } = {}) {
  /** By person: when all calls are made up for. */
  const freeAt = new Map<string, number>();
  const allowanceMs = (burst - 1) * refillMs;

  return {
    /** Asks only. The call counts once `note` is told. */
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

/** By canonical DID. */
export const redialThrottle = createRedialThrottle();
