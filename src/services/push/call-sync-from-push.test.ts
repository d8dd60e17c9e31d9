import { expect, test, vi } from 'vitest';
import { syncCallFromPush } from './call-sync-from-push';

test.each<[string, string, () => Promise<boolean>, 'direct' | 'fallback']>([
  ['a push that brings it', 'AQI=', async () => true, 'direct'],
  ['one whose message is not taken', 'AQI=', async () => false, 'fallback'],
  ['one whose message fails', 'AQI=', () => Promise.reject(new Error('damaged')), 'fallback'],
  ['one that brings nothing', ' ', async () => true, 'fallback'],
  ['one that brings no base64', 'abcde', async () => true, 'fallback'],
])('a call comes in by %s', async (_, payload, ingest, expected) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const [fallback, refresh] = [vi.fn(async () => {}), vi.fn(async () => {})];
  const road = await syncCallFromPush({ ref: 'r', payload, ingest, fallback, refresh });
  expect(road).toBe(expected);
  expect([fallback, refresh].map(({ mock }) => mock.calls.length)).toEqual(
    expected === 'direct' ? [0, 1] : [1, 0],
  );
});
