import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { pauseAfterFailure, watchReturn } from './watch-return';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a pause ends soon after the network is back, though the phone has noticed nothing', async () => {
  configureBuild({ NAME_BASE_URL: 'http://localhost', PROVER_BASE_URL: 'http://127.0.0.1' });
  const network = { isAway: true };
  const ask = vi.fn(async () => {
    if (network.isAway) throw new TypeError('fetch failed');
    return Response.json({});
  });
  vi.stubGlobal('fetch', ask);
  const [returned, repeated] = [vi.fn(), vi.fn()];
  const end = watchReturn(returned);
  const waitLong = () => void pauseAfterFailure(600_000).then(repeated);
  waitLong();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(repeated).not.toHaveBeenCalled();
  network.isAway = false;
  await vi.advanceTimersByTimeAsync(2000);
  expect(returned.mock.calls).toEqual([['network']]);
  expect(repeated).toHaveBeenCalledOnce();

  // Other servers answer, so the one that has failed is down, and isn't asked early.
  ask.mockClear();
  waitLong();
  await vi.advanceTimersByTimeAsync(599_999);
  expect([repeated.mock.calls.length, ask.mock.calls.length]).toEqual([1, 1]);
  await vi.advanceTimersByTimeAsync(1);
  expect(repeated).toHaveBeenCalledTimes(2);
  end();
});
