import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { lostWorkers } from '@/platform/lost-workers.web';

const load = vi.fn<(path: string) => Promise<void>>();

test('a late file is awaited without a connection, and if it is gone the page asks to be reloaded', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const ask = vi.fn<typeof fetch>();
  vi.stubGlobal('fetch', ask);
  vi.stubGlobal('__loadBundleAsync', load);
  await import('./late-files.web');
  const fetchLate = Reflect.get(globalThis, '__loadBundleAsync') as typeof load;

  load.mockRejectedValueOnce(new Error('offline')).mockResolvedValueOnce();
  ask.mockRejectedValueOnce(new TypeError('offline'));
  const waiting = fetchLate('/late.js');
  await vi.advanceTimersByTimeAsync(3000);
  await waiting;
  expect(load).toHaveBeenCalledTimes(2);
  expect(page.getByRole('alertdialog').elements()).toHaveLength(0);

  load.mockRejectedValue(new Error('missing'));
  ask.mockResolvedValue(new Response(null, { status: 404 }));
  void fetchLate('/late.js');
  void fetchLate('/other.js');
  await expect.element(page.getByRole('button', { name: '重新加载' })).toBeVisible();
  expect(page.getByRole('alertdialog').elements()).toHaveLength(1);

  await page.getByRole('button', { name: '稍后' }).click();
  const own = document.createElement('script');
  own.type = 'text/plain';
  own.src = '/entry-1.js';
  document.head.append(own);
  lostWorkers.tell();
  await expect.element(page.getByRole('button', { name: '重新加载' })).toBeVisible();

  // Closes the question whether to reload the page. Half an hour after the page was opened, the app
  // also checks by itself whether it was updated. It waits with that until somebody looks at the
  // page.
  await page.getByRole('button', { name: '稍后' }).click();
  const isHidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  await vi.advanceTimersByTimeAsync(30 * 60_000);
  expect(page.getByRole('alertdialog').elements()).toHaveLength(0);
  isHidden.mockReturnValue(false);
  document.dispatchEvent(new Event('visibilitychange'));
  await expect.element(page.getByRole('button', { name: '重新加载' })).toBeVisible();
});
