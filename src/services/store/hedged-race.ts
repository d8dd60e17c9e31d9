const HEDGE_MS = 250;

interface Race<Server, T> {
  ask(server: Server, signal: AbortSignal): Promise<T>;
  /**
   * Whether an answer can be used at once. An answer that isn't good is only used if no server
   * gives a good one.
   */
  isGood(answer: T): boolean;
  /** The error to throw if there are no servers. */
  nobody: Error;
}

/**
 * Asks the first server, and then the next one each time an answer takes long or isn't good. The
 * first good answer cancels the other requests.
 */
export function hedgedRace<Server, T>(
  servers: readonly Server[],
  { ask, isGood, nobody }: Race<Server, T>,
): Promise<T> {
  return new Promise((resolve, reject) => {
    const waiting = [...servers];
    const decided = new AbortController();
    let running = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let fallback: { answer: T } | undefined;
    let failure: unknown = nobody;

    function decide(settle: () => void): void {
      clearTimeout(timer);
      settle();
      decided.abort();
    }

    async function askNext(): Promise<void> {
      clearTimeout(timer);
      const server = waiting.shift();
      if (server === undefined) return;

      timer = setTimeout(askNext, HEDGE_MS);
      running += 1;
      try {
        const answer = await ask(server, decided.signal);
        if (isGood(answer)) return decide(() => resolve(answer));
        fallback = { answer };
      } catch (error) {
        failure = error;
      }
      running -= 1;

      if (decided.signal.aborted) return;
      if (waiting.length > 0) return askNext();
      if (running > 0) return;
      decide(() => (fallback ? resolve(fallback.answer) : reject(failure)));
    }

    if (waiting.length > 0) void askNext();
    else reject(nobody);
  });
}
