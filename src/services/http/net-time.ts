let totalMs = 0;

/** Overlapping requests all count, so the total can outrun the clock. */
export function addNetMs(ms: number): void {
  if (ms > 0) totalMs += ms;
}

/** How long this process has waited for the network, in milliseconds. */
export const netMsNow = (): number => totalMs;
