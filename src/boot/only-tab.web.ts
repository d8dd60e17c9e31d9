import { logFailure } from '@/lib/errors';
import { ready } from '@/platform/primitives/libsodium';
import { C, FontFamily, S, T } from '@/theme/tokens';

/** Its holder is the tab that runs the app. */
const LOCK = 'app';
/** A page that is being reloaded lets go of it a little later. */
const PATIENCE_MS = 500;

/**
 * Resolves if no other tab runs the app, and keeps later ones from it: two at once would move the
 * same keys and write over each other's files. Otherwise the page says so, and starts afresh when
 * the other one has closed.
 */
export function becomeOnlyTab(): Promise<void> {
  return new Promise((resolve, reject) => {
    let isWaiting = false;
    const timer = setTimeout(() => {
      isWaiting = true;
      showNotice().catch(logFailure('[boot] 提示显示失败:'));
    }, PATIENCE_MS);

    navigator.locks
      .request(LOCK, () => {
        clearTimeout(timer);
        if (isWaiting) location.reload();
        else resolve();
        // Held until the page goes.
        return new Promise(() => {});
      })
      .catch(reject);
  });
}

async function showNotice(): Promise<void> {
  await ready;
  const { initLocale, t } = require('@/i18n/i18n') as typeof import('@/i18n/i18n');
  await initLocale();

  const notice = document.createElement('div');
  notice.role = 'status';
  notice.style.cssText = `margin: auto; padding: ${S.xxl}px; text-align: center`;
  notice.append(
    line(t('应用已在另一个标签页中打开'), T.itemTitle, C.ink, FontFamily.medium),
    line(t('关闭那个标签页后，这里会自动继续'), T.body, C.textSecondary, FontFamily.regular),
  );
  document.getElementById('root')?.replaceChildren(notice);
}

function line(text: string, size: typeof T.body, color: string, font: string): HTMLElement {
  const made = document.createElement('p');
  made.textContent = text;
  made.style.cssText = `margin: ${S.sm}px 0; color: ${color};
    font: ${size.fontSize}px/${size.lineHeight}px ${font}, sans-serif`;
  return made;
}
