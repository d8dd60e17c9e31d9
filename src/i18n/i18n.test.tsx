import { Text } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { kvSet } from '@/state/persist';
import { I18nProvider, initLocale, registerCatalog, setLocalePref, usePref, useT } from './i18n';

test('screens follow the choice, which the next start finds again', async () => {
  registerCatalog('en', { '{n} 分钟前': '{n} min ago' });
  await kvSet('ui.lang.v1', 'en');
  const translators = new Set<unknown>();

  function Time() {
    const t = useT();
    translators.add(t);
    return <Text>{`${usePref()}: ${t('{n} 分钟前', { n: 5 })}`}</Text>;
  }
  const { container } = await render(
    <I18nProvider>
      <Time />
    </I18nProvider>,
  );
  expect(container.textContent).toBe('system: 5 分钟前');
  await initLocale();
  await expect.poll(() => container.textContent).toBe('en: 5 min ago');
  await initLocale();
  expect(translators.size).toBe(2);

  await setLocalePref('ja');
  await expect.poll(() => container.textContent).toBe('ja: 5分前');
  await initLocale();
  expect(container.textContent).toBe('ja: 5分前');
});
