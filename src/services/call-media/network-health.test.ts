import { expect, test } from 'vitest';
import { createCallNetworkHealthFilter } from './network-health';

type Step = [at: number, quality: string, isWeak: boolean, nextDelay?: number];

test.each<[string, Step[]]>([
  [
    'poor counts after five seconds',
    [
      [0, 'poor', false, 5000],
      [4999.5, 'poor', false, 1],
      [5000, 'poor', true],
    ],
  ],
  [
    'what is unknown begins the count anew',
    [
      [0, 'poor', false],
      [2000, 'unknown', false],
      [3000, 'poor', false],
      [7999, 'poor', false],
      [8000, 'poor', true],
    ],
  ],
  [
    'lost counts at once, and healthy only after a while',
    [
      [0, 'lost', true],
      [10_000, 'good', true, 4001],
      [14_000, 'excellent', true],
      [14_001, 'good', false],
    ],
  ],
])('%s', (_, steps) => {
  const filter = createCallNetworkHealthFilter();
  for (const [at, quality, selfWeak, nextDelay] of steps) {
    expect(filter.update(quality, 'good', undefined, at)).toEqual({
      selfWeak,
      peerWeak: false,
      peerLost: false,
    });
    if (nextDelay) expect(filter.nextDelay(at)).toBe(nextDelay);
  }
  expect(filter.nextDelay(20_000)).toBeUndefined();
});

test('a peer who has left the meeting is lost, whatever the media server still says', () => {
  const filter = createCallNetworkHealthFilter();
  expect(filter.update('good', 'excellent', false, 0)).toEqual({
    selfWeak: false,
    peerWeak: true,
    peerLost: true,
  });
});
