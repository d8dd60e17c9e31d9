import { afterEach, expect, test, vi } from 'vitest';
import { completePendingSignIn, openAuthBrowser } from './auth-browser.web';

const RETURN_URL = `${location.origin}/oauthredirect`;

afterEach(() => {
  vi.restoreAllMocks();
});

/** An empty window of the app's own origin replaces the sign-in page. */
function openWindow(): Window {
  const frame = document.createElement('iframe');
  document.body.append(frame);
  const page = frame.contentWindow as Window;
  vi.spyOn(window, 'open').mockReturnValue(page);
  return page;
}

test('the second window hands over the answer and closes', async () => {
  openWindow();
  expect(completePendingSignIn()).toBe(false);
  const answer = openAuthBrowser('https://sign-in.example', RETURN_URL);
  // The test page's address isn't the return address, so this window was not opened to sign in.
  expect(completePendingSignIn()).toBe(false);

  const returned = `${RETURN_URL}#state=1`;
  const home = location.href;
  const close = vi.spyOn(window, 'close').mockReturnValue();
  vi.spyOn(window, 'setTimeout').mockReturnValue(0 as never);
  history.replaceState(null, '', returned);
  const isComplete = completePendingSignIn();
  history.replaceState(null, '', home);
  expect(isComplete).toBe(true);
  expect(close).toHaveBeenCalledOnce();
  expect(await answer).toEqual({ type: 'success', url: returned });
  expect(completePendingSignIn()).toBe(false);
});

test('a window that is closed ends the sign-in', async () => {
  const page = openWindow();
  const answer = openAuthBrowser('https://sign-in.example', RETURN_URL);
  page.frameElement?.remove();
  // When the user closes the sign-in window, the app's window gets the focus.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  expect(await answer).toEqual({ type: 'dismiss' });
});

test('a browser that opens no window is no change of mind', async () => {
  vi.spyOn(window, 'open').mockReturnValue(null);
  const answer = openAuthBrowser('https://sign-in.example', RETURN_URL);
  await expect(answer).rejects.toMatchObject({ code: 'ERR_POPUP_BLOCKED' });
});
