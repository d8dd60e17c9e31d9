/** Milliseconds that never jump, unlike every clock that can be set. They count from the start of the app. */
export const nowMonotonic = (): number => performance.now();
