// Time limits are only for tests that hang. A busy machine can be ten times slower than an idle
// one, so each limit is far above the slowest normal case.

/**
 * The limit for one event. It is shorter than the limit of a whole test, so that the error names
 * the event that is missing.
 */
export const WAIT_MS = 60_000;

export const TEST_MS = 300_000;

/** The limit for a test that uses the whole app, or every step of a long flow. */
export const JOURNEY_MS = 900_000;
