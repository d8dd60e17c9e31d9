import { expect, test } from 'vitest';
import { reconnectPolicy } from './reconnect-policy';

test('whoever loses the media server is back soon after it, without besieging it, and gives up only after a minute', () => {
  const tries = [0];
  for (let retryCount = 0; ; retryCount += 1) {
    const elapsedMs = tries.at(-1) ?? 0;
    const pauseMs = reconnectPolicy.nextRetryDelayInMs({ retryCount, elapsedMs });
    if (pauseMs === null) break;
    tries.push(elapsedMs + pauseMs);
  }
  const pauses = tries.flatMap((at, index) => (at < 30_000 ? at - (tries[index - 1] ?? 0) : []));
  expect(Math.max(...pauses)).toBeLessThan(1000);
  expect(pauses.length).toBeLessThan(4 * 30);
  expect(tries.at(-1)).toBeGreaterThan(60_000);
});
