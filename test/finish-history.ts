import { afterEach } from 'vitest';

const LONGEST_MS = 3000;

/** Browsers go back a while after they were asked to, which would lead the next test away from its page. */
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
