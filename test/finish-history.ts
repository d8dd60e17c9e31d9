import { afterEach } from 'vitest';

const LONGEST_MS = 3000;

/** Waits until the browser has gone back, which would otherwise happen during the next test. */
export function finishHistory() {
  const { setTimeout: later } = window;
  const { go } = history;
  let arrival: Promise<unknown> | undefined;

  history.go = (steps) => {
    arrival = new Promise((resolve) => {
      addEventListener('popstate', resolve, { once: true });
      later(resolve, LONGEST_MS);
    });
    go.call(history, steps);
  };
  afterEach(() => arrival);
}
