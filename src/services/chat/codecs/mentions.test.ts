import { expect, test } from 'vitest';
import { framePrefix } from './frame';
import {
  appendMention,
  filterCandidates,
  findMentionTrigger,
  frameMention,
  insertMention,
  MENTION_ALL,
  mentionsDid,
  parseMention,
  remapMentions,
} from './mentions';

const ann = { did: 'a', label: 'Ann' };
const span = (did: string, start: number, end: number) => ({ did, start, end });

test('mentions travel with their text', () => {
  expect(frameMention('hi', [])).toBe('hi');
  const body = frameMention('@all @Ann', [span(MENTION_ALL, 0, 4), span('A', 5, 9)]);
  expect(body).toBe(
    '\0\0mention:{"t":"@all @Ann","m":[{"d":"@all","s":0,"e":4},{"d":"A","s":5,"e":9}],"a":true}',
  );
  const mention = parseMention(body);
  expect(mention).toMatchObject({ text: '@all @Ann', all: true });
  const mentions = (did: string) =>
    mention && mentionsDid(mention, (text) => text.toLowerCase(), did);
  expect([mentions('a'), mentions('b'), mentions(MENTION_ALL)]).toEqual([true, false, false]);
});

test('damaged mentions fall out', () => {
  const m = [
    { d: 'a', s: 0, e: 2 },
    ...[{ d: 'a', s: 1, e: 1 }, { d: 'a', s: 0, e: 3 }, { d: 'a', s: 0.5, e: 2 }, null],
    ...[
      { d: '', s: 0, e: 1 },
      { d: 'a', s: -1, e: 1 },
      { d: 'a', s: '0', e: 1 },
    ],
    { d: 'b', s: 1, e: 2 },
  ];
  const body = framePrefix('mention:') + JSON.stringify({ t: 'hi', m });
  expect(parseMention(body)).toEqual({
    text: 'hi',
    mentions: [span('a', 0, 2), span('b', 1, 2)],
    all: false,
  });
  expect(parseMention(`${framePrefix('mention:')}{"t":"hi","m":7}`)?.mentions).toEqual([]);
});

test.each([
  ['hi @bo', 6, { at: 3, query: 'bo' }],
  ['@bo', 99, { at: 0, query: 'bo' }],
  ['hi@bo', 5, null],
  ['@b o', 4, null],
  ['@bo', 0, null],
  [`@${'o'.repeat(32)}`, 33, { at: 0, query: 'o'.repeat(32) }],
  [`@${'o'.repeat(33)}`, 34, null],
])('with the cursor in %j at %i a name is searched: %j', (text, cursor, trigger) => {
  expect(findMentionTrigger(text, cursor)).toEqual(trigger);
});

test.each([
  ['hi @an', 'hi @Ann ', 8],
  ['hi @an!', 'hi @Ann !', 8],
  ['hi @an x', 'hi @Ann x', 8],
])('choosing a name in %j gives %j', (text, written, cursor) => {
  const edit = insertMention(text, { at: 3, query: 'an' }, ann);
  expect(edit).toEqual({ text: written, cursor, span: span('a', 3, 7) });
});

test.each([
  ['hi', 2, 'hi @Ann ', 8, 3],
  ['', 0, '@Ann ', 5, 0],
  ['hi there', 3, 'hi @Ann there', 8, 3],
  ['hi there', 2, 'hi @Ann there', 7, 3],
])('adding a name to %j at %i gives %j', (text, at, written, cursor, start) => {
  const edit = appendMention(text, at, { did: 'a', label: '@Ann' });
  expect(edit).toEqual({ text: written, cursor, span: span('a', start, start + 4) });
});

test.each([
  ['@Ann, hi', [span('a', 0, 4)]],
  ['hi @Ann', [span('a', 3, 7)]],
  ['@An', []],
])('when "@Ann" becomes %j', (text, spans) => {
  expect(remapMentions('@Ann', text, [span('a', 0, 4), span('b', 4, 4)])).toEqual(spans);
});

test.each([
  ['@Ann @Anna', '@Anna', [span('b', 0, 5)]],
  ['@Ann @Anna', 'hi @Ann @Anna', [span('a', 3, 7), span('b', 8, 13)]],
  ['@Ann @Ann!', 'hi @Ann @Ann!', [span('a', 3, 7), span('b', 8, 12)]],
])('when %j, which mentions two people, becomes %j', (before, after, spans) => {
  const second = span('b', 5, before.endsWith('!') ? 9 : 10);
  expect(remapMentions(before, after, [span('a', 0, 4), second])).toEqual(spans);
});

test('names are found by any part', () => {
  expect(filterCandidates([ann, { did: 'b', label: 'Bo' }], ' N')).toEqual([ann]);
  expect(filterCandidates([ann], '')).toEqual([ann]);
});
