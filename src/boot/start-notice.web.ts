import { CATALOG_LOADERS } from '@/i18n/catalogs';
import { resolveLocale } from '@/i18n/device-locale';
import { LOCALE_KEY, type LocaleCode } from '@/i18n/locales';
import { logFailure } from '@/lib/errors';
import { keyValue } from '@/platform/storage/key-value.web';
import { C, S, T } from '@/theme/tokens';

// This makes `import()` work, which loads the texts of the user's language. The app itself sets it
// up only later. `require` is used because the package's sources fail the type check.
require('expo/src/async-require');

/** Shows in place of the app why it doesn't start. */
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

/**
 * Loads the texts of the user's language directly, because the app's own translation code must not
 * start yet.
 */
async function loadTranslation(): Promise<(text: string) => string> {
  // If the browser allows no storage, reading fails and the system's language is used.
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
