/**
 * Resolves when the condition is false, or after the given time. The condition is checked whenever
 * one of the sources reports a change.
 */
export function holdWhile(
  isHolding: () => boolean,
  maxMs: number,
  sources: readonly ((listener: () => void) => () => void)[],
): Promise<void> {
  if (maxMs <= 0 || !isHolding()) return Promise.resolve();
  return new Promise((resolve) => {
    const timer = setTimeout(end, maxMs);
    const stops = sources.map((subscribe) => subscribe(check));
    check();

    function check(): void {
      if (!isHolding()) end();
    }

    function end(): void {
      clearTimeout(timer);
      for (const stop of stops) stop();
      resolve();
    }
  });
}
