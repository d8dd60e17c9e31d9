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
  // Browsers keep a page that was left asleep, for their back button. Such a page must not wait for
  // the lock: it would get it in its sleep, and the app's next page would go on waiting.
  const sleep = new AbortController();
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
        // The tab holds the lock until it closes, or until this promise settles. Up to version 18,
        // Safari leaves the lock to a page that is asleep. Chromium ends that page when another one
        // newly asks for the lock. If the lock were released there, too, both would be connected.
        return new Promise((release) => {
          if (!/Chrome/.test(navigator.userAgent)) sleep.signal.addEventListener('abort', release);
        });
      })
      .catch((error) => {
        // A page that is put to sleep starts anew when it is woken, so it has no failure to report.
        if (!sleep.signal.aborted) reject(error);
      });
  });
}
