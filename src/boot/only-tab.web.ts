import { CATALOG_LOADERS } from '@/i18n/catalogs';
import { resolveLocale } from '@/i18n/device-locale';
import { LOCALE_KEY, type LocaleCode } from '@/i18n/locales';
import { logFailure } from '@/lib/errors';
import { keyValue } from '@/platform/storage/key-value.web';
import { C, S, T } from '@/theme/tokens';

// Lets `import()` load the texts of a language, long before the app would. It has no import, as the
// package's sources don't pass the type check.
require('expo/src/async-require');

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
    const notice = document.createElement('div');
    const timer = setTimeout(
      () => show(notice).catch(logFailure('[boot] 提示显示失败:')),
      PATIENCE_MS,
    );
    navigator.locks
      .request(LOCK, () => {
        clearTimeout(timer);
        notice.remove();
        resolve();
        // Held until the tab closes.
        return new Promise(() => {});
      })
      .catch(reject);
  });
}

async function show(notice: HTMLElement): Promise<void> {
  notice.role = 'status';
  notice.style.cssText = `margin: auto; padding: ${S.xxl}px; text-align: center`;
  document.getElementById('root')?.append(notice);

  const translate = await loadTranslation();
  const hint = translate('关闭那个标签页后，这里会自动继续');
  notice.append(
    line(translate('应用已在另一个标签页中打开'), T.itemTitle, C.ink),
    line(hint, T.body, C.textSecondary),
  );
}

/** Without the app's own, which belongs to what must not start yet. */
async function loadTranslation(): Promise<(text: string) => string> {
  const chosen = JSON.parse((await keyValue.getItem(LOCALE_KEY)) ?? 'null');
  const locale = resolveLocale(chosen ?? 'system') as LocaleCode;
  const texts = await CATALOG_LOADERS[locale]?.();
  return (text) => texts?.[text] ?? text;
}

function line(text: string, font: typeof T.body, color: string): HTMLElement {
  const made = document.createElement('p');
  made.textContent = text;
  made.style.cssText = `margin: ${S.sm}px 0; color: ${color};
    font: ${font.fontSize}px/${font.lineHeight}px ${font.fontFamily}, sans-serif`;
  return made;
}
