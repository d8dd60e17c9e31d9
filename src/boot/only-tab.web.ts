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
  return new Promise((resolve, reject) => {
    let notice: HTMLElement | undefined;
    const timer = setTimeout(() => {
      notice = showStartNotice('应用已在另一个标签页中打开', '关闭那个标签页后，这里会自动继续');
    }, PATIENCE_MS);
    navigator.locks
      .request(LOCK, () => {
        clearTimeout(timer);
        notice?.remove();
        resolve();
        // This promise never settles, so the tab holds the lock until it closes.
        return new Promise(() => {});
      })
      .catch(reject);
  });
}
