import { test, vi } from 'vitest';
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

test('a page that is put to sleep waits for no lock, and in Safari keeps none', async () => {
  asSafari();
  await becomeOnlyTab();
  void becomeOnlyTab();
  fallAsleep();
  await becomeOnlyTab();
});
