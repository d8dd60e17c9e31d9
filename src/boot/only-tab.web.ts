import { showStartNotice } from './start-notice.web';

/** Its holder is the tab that runs the app. */
const LOCK = 'app';
/** A page that is being reloaded lets go of it a little later. */
const PATIENCE_MS = 500;

/**
 * Resolves once no other tab runs the app, and keeps later ones from it: two at once would move the
 * same keys and write over each other's files. Whoever has to wait reads why.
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
        // Held until the tab closes.
        return new Promise(() => {});
      })
      .catch(reject);
  });
}
