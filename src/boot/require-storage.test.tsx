import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { completePendingSignIn } from '@/platform/sign-in/auth-browser.web';
import { requireStorage } from './require-storage.web';

// The app's bundler provides `require`, the test runner doesn't.
vi.hoisted(() => Object.assign(globalThis, { require: () => {} }));

test('where a browser keeps nothing, the app says so and does not start', async () => {
  await requireStorage();

  document.body.innerHTML = '<main id="root"></main>';
  vi.spyOn(navigator.storage, 'getDirectory').mockRejectedValue(new DOMException('private'));
  vi.spyOn(window, 'localStorage', 'get').mockImplementation(() => {
    throw new DOMException('denied', 'SecurityError');
  });
  // The app calls this function even before it checks the storage, so it must not throw in a
  // browser without storage.
  expect(completePendingSignIn()).toBe(false);
  const start = vi.fn();
  void requireStorage().then(start, start);
  await expect.element(page.getByRole('status')).toHaveTextContent("can't store data");
  expect(start).not.toHaveBeenCalled();
});
