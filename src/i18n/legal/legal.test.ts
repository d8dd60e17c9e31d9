import { expect, test } from 'vitest';
import { LEGAL, legalDoc } from './index';

const KINDS = ['terms', 'privacy'] as const;

/** Describes a document's structure without its words, so that the languages can be compared. */
const shapeOf = (locale: string, kind: (typeof KINDS)[number]) =>
  legalDoc(locale, kind).blocks.map((block) =>
    block.k === 'h'
      ? `h ${Number.parseInt(block.t, 10)}`
      : `${block.k} ${block.s.filter((run) => typeof run !== 'string').length} bold`,
  );

test.each(KINDS)('the %s say the same in each language', (kind) => {
  const source = shapeOf('zh-Hans', kind);
  expect(source.filter((block) => block.startsWith('h'))).toEqual(
    Array.from({ length: 12 }, (_, index) => `h ${index + 1}`),
  );
  for (const locale of ['zh-Hant', 'en']) expect(shapeOf(locale, kind)).toEqual(source);
});

test('without a text of its own, a language has the English one', () => {
  expect(legalDoc('fr', 'privacy')).toBe(LEGAL.en?.privacy);
});
