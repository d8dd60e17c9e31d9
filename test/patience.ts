// Only what hangs may end by time. A busy machine can take ten times as long as an idle one,
// so each limit lies that far above the slowest case of its kind.

/** For one thing to happen. Shorter than a test's, as its error names what didn't come. */
export const WAIT_MS = 60_000;

export const TEST_MS = 300_000;

/** For a test that goes through the whole app, or through every point of a flow. */
export const JOURNEY_MS = 900_000;
