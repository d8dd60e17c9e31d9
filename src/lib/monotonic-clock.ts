/** Milliseconds since the start of the app. Unlike the system's clock, this one never jumps. */
export const nowMonotonic = (): number => performance.now();
