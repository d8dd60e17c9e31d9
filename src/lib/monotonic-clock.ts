/**
 * Milliseconds since some moment in the past, so only differences have a meaning. Unlike the
 * system's clock, this one never jumps.
 */
export const nowMonotonic = (): number => performance.now();
