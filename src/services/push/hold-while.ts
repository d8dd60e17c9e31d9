/** Resolves once the condition is over, or after that time. The sources tell when it may be. */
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
