import { CATALOG_LOADERS } from '@/i18n/catalogs';
import { resolveLocale } from '@/i18n/device-locale';
import { LOCALE_KEY, type LocaleCode } from '@/i18n/locales';
import { logFailure } from '@/lib/errors';
import { keyValue } from '@/platform/storage/key-value.web';
import { C, S, T } from '@/theme/tokens';

// Lets `import()` load the texts of a language, long before the app would. It has no import, as the
// package's sources don't pass the type check.
require('expo/src/async-require');

/** Stands where the app will be, and says why it doesn't start. */
export function showStartNotice(title: string, hint: string): HTMLElement {
  const notice = document.createElement('div');
  notice.role = 'status';
  notice.style.cssText = `margin: auto; padding: ${S.xxl}px; text-align: center`;
  document.getElementById('root')?.append(notice);
  loadTranslation()
    .then((translate) =>
      notice.append(
        line(translate(title), T.itemTitle, C.ink),
        line(translate(hint), T.body, C.textSecondary),
      ),
    )
    .catch(logFailure('[boot] 提示显示失败:'));
  return notice;
}

/** Without the app's own, which belongs to what must not start yet. */
async function loadTranslation(): Promise<(text: string) => string> {
  // Where nothing can be kept, nothing can be read either.
  const chosen = JSON.parse((await keyValue.getItem(LOCALE_KEY).catch(() => null)) ?? 'null');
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
