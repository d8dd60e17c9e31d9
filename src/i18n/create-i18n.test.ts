import { expect, test, vi } from 'vitest';
import { CATALOGS } from './catalogs';
import { type Catalog, createI18n, type TextParams } from './create-i18n';
import { resolveLocale } from './device-locale';
import { localeNameIn } from './locale-names';

interface SetUp {
  stored?: string | null;
  fetchKorean?: () => Promise<Catalog>;
}

function setUp({ stored = null, fetchKorean = async () => ({ 重试: '다시 시도' }) } = {} as SetUp) {
  const written: string[] = [];
  const i18n = createI18n({
    catalogs: [
      ...CATALOGS,
      [
        'en',
        {
          你已被移出: 'You were removed',
          '{n} 分钟前': '{n} min ago',
          '{who}：{n} 项': '{who}: {n} items',
          '{who}：1 项': '{who}: 1 item',
          空: '',
        },
      ],
    ],
    loaders: { ko: fetchKorean },
    readPreference: async () => stored,
    async writePreference(preference) {
      written.push(preference);
      throw new Error('full');
    },
    resolve: (preference) => resolveLocale(preference, 'en_GB'),
    sync: () => Promise.reject(new Error('no native side')),
  });
  return { i18n, written };
}

test.each<{ text: string; params: TextParams | undefined; en: string }>([
  { text: '{n} 分钟前', params: { n: 5 }, en: '5 min ago' },
  { text: '{n} 分钟前', params: undefined, en: '{n} min ago' },
  { text: '{n} 分钟前', params: { m: 5 }, en: '{n} min ago' },
  { text: '{who}：{n} 项', params: { who: 'Ann', n: 1 }, en: 'Ann: 1 item' },
  { text: '{who}：{n} 项', params: { who: 'Ann', n: 21 }, en: 'Ann: 21 items' },
  { text: '{who}：{n} 项', params: { who: 'منى', n: 3 }, en: '\u2068منى\u2069: 3 items' },
  { text: '{{n}}', params: { n: 3 }, en: '{3}' },
  { text: '{a}{b}', params: { a: '{b}', b: 0.1 }, en: '{b}0.1' },
  { text: '{constructor}', params: {}, en: '{constructor}' },
  { text: 'constructor', params: undefined, en: 'constructor' },
  { text: '空', params: undefined, en: '' },
])('$text with $params is "$en"', ({ text, params, en }) => {
  expect(setUp().i18n.t(text, params, 'en')).toBe(en);
});

test('goes by the Chinese catalog where a language has no text, except for names', () => {
  const { i18n } = setUp();
  expect(i18n.t('你已被移出')).toBe('你已被移出群聊');
  expect(i18n.t('你已被移出', undefined, 'en')).toBe('You were removed');
  expect(i18n.t('你已被移出', undefined, 'xx')).toBe('你已被移出群聊');
  expect(i18n.lookup('你已被移出', 'xx')).toBe('你已被移出');
  expect(i18n.lookup('', 'en')).toBe('');
});

test.each([
  { stored: null, pref: 'system', locale: 'en' },
  { stored: 'ja', pref: 'ja', locale: 'ja' },
])('starts with the choice $stored', async ({ stored, pref, locale }) => {
  const { i18n } = setUp({ stored });
  expect(i18n.currentLocale()).toBe('zh-Hans');
  expect(await i18n.initLocale()).toBe(locale);
  expect([i18n.currentPref(), i18n.currentLocale()]).toEqual([pref, locale]);
});

test('a choice holds at once, also when it cannot be stored', async () => {
  const { i18n, written } = setUp();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const told = vi.fn();
  i18n.subscribeLocale(() => {
    throw new Error('broken screen');
  });
  const end = i18n.subscribeLocale(told);
  const stored = i18n.setLocalePref('ja');
  expect(i18n.currentLocale()).toBe('ja');
  await stored;
  i18n.registerCatalog('ko', {});
  expect(told).toHaveBeenCalledOnce();
  i18n.registerCatalog('ja', { 重试: '再試行' });
  expect(told).toHaveBeenCalledTimes(2);
  expect(i18n.t('重试')).toBe('再試行');
  end();
  await i18n.setLocalePref('system');
  expect(told).toHaveBeenCalledTimes(2);
  expect(written).toEqual(['ja', 'system']);
  warn.mockRestore();
});

test('keeps the language until the texts of the next are there, unless another is chosen', async () => {
  const { i18n } = setUp();
  const stored = i18n.setLocalePref('ko');
  expect([i18n.currentPref(), i18n.currentLocale()]).toEqual(['ko', 'zh-Hans']);
  await stored;
  expect([i18n.currentLocale(), i18n.t('重试')]).toEqual(['ko', '다시 시도']);

  const hasty = setUp().i18n;
  await Promise.all([hasty.setLocalePref('ko'), hasty.setLocalePref('ja')]);
  expect(hasty.currentLocale()).toBe('ja');

  const offline = setUp({ fetchKorean: () => Promise.reject(new Error('offline')) }).i18n;
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await offline.setLocalePref('ko');
  expect(offline.currentLocale()).toBe('zh-Hans');
  warn.mockRestore();
});

test.each([
  ['zh-Hant', ['zh_TW', 'zh-HK', 'zh-MO', 'zh-Hant-CN']],
  ['zh-Hans', ['zh-Hans-HK', 'zh', 'zh-SG', 'pl', '', '  ']],
  ['pt-BR', ['pt-PT', 'PT-br']],
  ['es-419', ['es-ES', 'es']],
  ['en', ['en-GB']],
  ['ms', ['ms_MY']],
])('shows %s on devices set to %j', (locale, devices) => {
  for (const device of devices) expect(resolveLocale('system', device)).toBe(locale);
  expect(resolveLocale('xx', 'en')).toBe('xx');
});

test.each([
  ['pt-BR', 'ja', 'ポルトガル語 (ブラジル)'],
  ['pt-BR', 'xx', 'Português (Brasil)'],
  ['xx', 'ja', 'xx'],
])('%s is called in %s: %s', (code, display, name) => {
  expect(localeNameIn(code, display)).toBe(name);
});
