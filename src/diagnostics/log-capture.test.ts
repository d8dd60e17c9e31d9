import { afterEach, expect, test, vi } from 'vitest';
import { captureConsole, captureRequests, fetchUnlogged } from './log-capture';

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('the console still writes, whatever the log does', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  for (const method of ['log', 'info', 'error'] as const) vi.spyOn(console, method);
  const log = vi.fn(() => {
    throw new Error('full');
  });
  captureConsole(log);
  console.warn('late by', 3);
  expect(warn).toHaveBeenCalledWith('late by', 3);
  expect(log).toHaveBeenCalledWith('warn', 'late by 3');
});

test('requests are logged without what follows the path', async () => {
  const answer = new Response(null, { status: 204 });
  vi.stubGlobal('fetch', vi.fn().mockResolvedValueOnce(answer).mockRejectedValueOnce('offline'));
  const trace = vi.fn();
  captureRequests(trace);

  expect(await fetch('https://a.b/c?token=1', { method: 'post' })).toBe(answer);
  await expect(fetch(new URL('https://a.b/c#d'))).rejects.toBe('offline');
  expect(trace.mock.calls).toEqual([
    ['net.http', { m: 'POST', url: 'https://a.b/c?…', st: 204, ms: expect.any(Number) }],
    ['net.http', { m: 'GET', url: 'https://a.b/c?…', ms: expect.any(Number), err: 'offline' }],
  ]);

  await fetchUnlogged('https://a.b/what-ann-sent-to-ben');
  expect(trace).toHaveBeenCalledTimes(2);
});
