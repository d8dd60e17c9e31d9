import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import ts from 'typescript';
import { expect, test } from 'vitest';
import { NOTICES } from '@/i18n/notices';
import { APP_LOCALE_CODES, type LocaleCode, SOURCE_LOCALE } from '../locales';
import { CATALOG_LOADERS } from '.';
import zhHans from './zh-Hans';

const CHINESE = /[\u3400-\u9fff]/;
/** Matches texts that are only used in log lines. */
const ONLY_LOGGED = /^\[[a-z-]+\]|^[a-z-]+\(|→|Waku/;
/** Pages for developers have no translations, because all users would have to load them. */
const DEVELOPERS_PAGE = /^(call[\\/]dev|diagnostics)[\\/]/;
const TRANSLATED = APP_LOCALE_CODES.filter((code) => code !== SOURCE_LOCALE);
const textsOf = async (locale: LocaleCode) => (await CATALOG_LOADERS[locale]?.()) ?? {};
const IN_CHINESE_LETTERS: LocaleCode[] = ['ja', 'zh-Hant'];

const placeholders = (text: string) => [...text.matchAll(/\{\w+\}/g)].map(String).sort();
const lineBreaks = (text: string) => text.split('\n').length;

test('Chinese texts stand for themselves', () => {
  expect(Object.entries(zhHans).filter(([text, shown]) => text !== shown)).toEqual([]);
});

test.each(TRANSLATED)('%s has a sound text for each source text', async (locale) => {
  const [texts, english] = await Promise.all([textsOf(locale), textsOf('en')]);
  expect(Object.keys(english).filter((text) => !(text in texts))).toEqual([]);

  const faults = Object.entries(texts).filter(
    ([text, shown]) =>
      !shown.trim() ||
      (CHINESE.test(shown) && !IN_CHINESE_LETTERS.includes(locale)) ||
      // Components may translate a text twice, so translating a translation must not change it.
      (texts[shown] ?? shown) !== shown ||
      String(placeholders(text)) !== String(placeholders(shown)) ||
      lineBreaks(text) !== lineBreaks(shown),
  );
  expect(faults).toEqual([]);
  expect(texts).toMatchObject(NOTICES[locale]);
});

/**
 * Also finds texts whose comma differs from the catalog's. Full-width and plain commas look alike,
 * and such a text would stay Chinese.
 */
test('every text on the screens can be translated', async () => {
  const known = await textsOf('en');
  const missing = ['app', 'components', 'hooks', 'navigation']
    .flatMap((folder) => sourceFiles(join('src', folder)))
    .flatMap((file) => chineseTexts(file).map((text) => `${file}: ${text}`))
    .filter((line) => !(line.slice(line.indexOf(': ') + 2) in known));
  expect(missing).toEqual([]);
});

const sourceFiles = (folder: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => /(?<!\.test|-fixture)\.tsx?$/.test(name) && !DEVELOPERS_PAGE.test(name))
    .map((name) => join(folder, name));

function chineseTexts(file: string): string[] {
  const texts: string[] = [];
  const visit = (node: ts.Node): void => {
    if (isForDevelopers(node)) return;
    const text = textOf(node);
    if (text && CHINESE.test(text) && !ONLY_LOGGED.test(text)) texts.push(text);
    ts.forEachChild(node, visit);
  };
  visit(ts.createSourceFile(file, readFileSync(file, 'utf8'), ts.ScriptTarget.Latest, true));
  return texts;
}

/** Log lines and errors may lack a translation, because users rarely see their texts. */
const isForDevelopers = (node: ts.Node): boolean =>
  (ts.isCallExpression(node) && /^(console\.|log)/.test(node.expression.getText())) ||
  (ts.isNewExpression(node) && node.expression.getText().endsWith('Error'));

function textOf(node: ts.Node): string | undefined {
  if (ts.isJsxText(node)) return node.text.trim().replace(/\s*\n\s*/g, ' ');
  return ts.isStringLiteralLike(node) || ts.isTemplateLiteralToken(node) ? node.text : undefined;
}
