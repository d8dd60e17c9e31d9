let totalMs = 0;

/**
 * Adds to the time that this process has waited for the network. Parallel requests are all counted,
 * so the total may be longer than the elapsed time.
 */
export function addNetMs(ms: number): void {
  if (ms > 0) totalMs += ms;
}

/**
 * How long this process has waited for connections to relays and for the requests of `json-client`,
 * in milliseconds. Other requests aren't counted.
 */
export const netMsNow = (): number => totalMs;
