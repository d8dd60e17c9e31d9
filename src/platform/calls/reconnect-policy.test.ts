import { expect, test } from 'vitest';
import { createReconnectPolicy } from './reconnect-policy';

test('whoever loses the media server is back soon after it, without besieging it, and gives up only after a minute', () => {
  let now = 0;
  const policy = createReconnectPolicy(() => now);
  // The second loss is one of the network: when that is back, the package makes the first attempt
  // without asking.
  for (const firstCount of [0, 1]) {
    now += 300_000;
    const lostAt = now;
    const tries = [0];
    for (let retryCount = firstCount; ; retryCount += 1) {
      const pauseMs = policy.nextRetryDelayInMs({ retryCount });
      if (pauseMs === null) break;
      now += pauseMs;
      tries.push(now - lostAt);
    }
    const pauses = tries.flatMap((at, index) => (at < 30_000 ? at - (tries[index - 1] ?? 0) : []));
    expect(Math.max(...pauses)).toBeLessThan(1000);
    expect(pauses.length).toBeLessThan(4 * 30);
    expect(tries.at(-1)).toBeGreaterThan(60_000);
  }
});
