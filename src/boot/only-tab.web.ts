import { showStartNotice } from './start-notice.web';

/** The name of a browser lock. The tab that holds it runs the app. */
const LOCK = 'app';
/**
 * How long to wait before the user is told that the app is open in another tab. During a reload,
 * the old page releases its lock a little later.
 */
const PATIENCE_MS = 500;

/**
 * Resolves when no other tab runs the app, and then keeps others from running it. Two tabs would
 * change the same session keys and overwrite each other's files. While a tab waits, it shows the
 * reason.
 */
export function becomeOnlyTab(): Promise<void> {
  const sleep = new AbortController();
  // Safari keeps a page that was left asleep, for its back button. Up to version 18, such a page also
  // keeps the lock, or gets it when it is free, and the app's next page would wait for it. Chromium
  // takes the lock from an asleep page by itself, and then never wakes that page.
  if (!/Chrome/.test(navigator.userAgent))
    addEventListener('pagehide', ({ persisted }) => persisted && sleep.abort());

  return new Promise((resolve, reject) => {
    let notice: HTMLElement | undefined;
    const timer = setTimeout(() => {
      notice = showStartNotice('应用已在另一个标签页中打开', '关闭那个标签页后，这里会自动继续');
    }, PATIENCE_MS);
    navigator.locks
      .request(LOCK, { signal: sleep.signal }, () => {
        clearTimeout(timer);
        notice?.remove();
        resolve();
        // The tab holds the lock until this promise settles, or until the tab closes.
        return new Promise((release) => sleep.signal.addEventListener('abort', release));
      })
      .catch(reject);
  });
}
