import { expect, test, vi } from 'vitest';
import { becomeOnlyTab } from './only-tab.web';

// The app's bundler provides `require`, the test runner doesn't.
vi.hoisted(() => Object.assign(globalThis, { require: () => {} }));

const browser = vi.spyOn(navigator, 'userAgent', 'get');
const asSafari = () => browser.mockReturnValueOnce('Version/17.4 Safari/605.1.15');
const fallAsleep = () => dispatchEvent(new PageTransitionEvent('pagehide', { persisted: true }));

test('a page gets its turn, even if the browser has forgotten that it waits', async () => {
  asSafari();
  vi.spyOn(navigator.locks, 'request').mockReturnValueOnce(new Promise(() => {}));
  await becomeOnlyTab();
  fallAsleep();
});

test('a page that is put to sleep waits for no lock, and only in Chromium keeps its own', async () => {
  asSafari();
  await becomeOnlyTab();
  void becomeOnlyTab();
  fallAsleep();
  await becomeOnlyTab();
  fallAsleep();
  // By the time another lock is granted, a released one is gone.
  await navigator.locks.request('another', () => {});
  const { held } = await navigator.locks.query();
  expect(held?.map(({ name }) => name)).toContain('app');
});
