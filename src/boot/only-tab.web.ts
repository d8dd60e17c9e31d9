import { showStartNotice } from './start-notice.web';

/** The name of a browser lock. The tab that holds it runs the app. */
const LOCK = 'app';
/**
 * How long to wait before the user is told that the app is open in another tab. During a reload,
 * the old page releases its lock a little later.
 */
const PATIENCE_MS = 500;
const ASK_AGAIN_MS = 1000;

/**
 * Resolves when no other tab runs the app, and then keeps others from running it. Two tabs would
 * change the same session keys and overwrite each other's files. While a tab waits, it shows the
 * reason.
 */
export function becomeOnlyTab(): Promise<void> {
  return new Promise((resolve, reject) => {
    let notice: HTMLElement | undefined;
    const timer = setTimeout(() => {
      notice = showStartNotice('应用已在另一个标签页中打开', '关闭那个标签页后，这里会自动继续');
    }, PATIENCE_MS);
    let request = new AbortController();

    function ask(): void {
      request.abort();
      request = new AbortController();
      const { signal } = request;
      navigator.locks
        .request(LOCK, { signal }, () => {
          clearTimeout(timer);
          clearInterval(repeats);
          notice?.remove();
          resolve();
          // The tab holds the lock until it closes, or until this promise settles. Up to version 18,
          // Safari leaves the lock to a page that is asleep, so that page has to release it. Chromium
          // ends a sleeping page when another one newly asks for its lock, and so never wakes it
          // beside that one. This only works if it keeps the lock.
          return new Promise((release) => {
            if (!/Chrome/.test(navigator.userAgent)) signal.addEventListener('abort', release);
          });
        })
        // A request that was withdrawn here hasn't failed.
        .catch((error) => signal.aborted || reject(error));
    }

    // If the tab that runs the app goes to another page, Chromium never gives the lock to those who
    // were waiting already. So a waiting tab asks anew.
    const repeats = setInterval(ask, ASK_AGAIN_MS);
    // Browsers keep a page that was left asleep, for their back button. Such a page must not wait for
    // the lock: it would get it in its sleep, and the app's next page would go on waiting.
    addEventListener('pagehide', ({ persisted }) => {
      if (!persisted) return;
      clearInterval(repeats);
      request.abort();
    });
    ask();
  });
}
