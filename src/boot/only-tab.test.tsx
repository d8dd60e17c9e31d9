import { test, vi } from 'vitest';
import { becomeOnlyTab } from './only-tab.web';

// The app's bundler provides `require`, the test runner doesn't.
vi.hoisted(() => Object.assign(globalThis, { require: () => {} }));

test('a page that is put to sleep waits for no lock, and in Safari keeps none', async () => {
  const browser = vi.spyOn(navigator, 'userAgent', 'get');
  browser.mockReturnValue('Version/17.4 Safari/605.1.15');
  await becomeOnlyTab();
  browser.mockRestore();
  void becomeOnlyTab();
  dispatchEvent(new PageTransitionEvent('pagehide', { persisted: true }));
  await becomeOnlyTab();
});
