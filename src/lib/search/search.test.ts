import { expect, test } from 'vitest';
import type { MessageSearchHit } from '@/services/chat/chat-records';
import { groupHitsByConversation, matchesKeyword } from './hit-groups';
import { splitHighlight } from './split-highlight';

test.each([
  ['Hello World', ' wor ', ['Hello ', 'Wor', 'ld']],
  ['aXa', 'a', ['', 'a', 'Xa']],
  // "İ" has two UTF-16 units in lower case instead of one, which must not shift the match.
  ['İİ Zürich', 'zü', ['İİ ', 'Zü', 'rich']],
  ['a (b) [c] $5.00 \\ / -', '$5.00 \\ / -', ['a (b) [c] ', '$5.00 \\ / -', '']],
  ['Hello', '   ', null],
  ['Hello', 'x', null],
])('"%s" around "%s"', (text, keyword, parts) => {
  const split = splitHighlight(text, keyword);
  expect(split && [split.before, split.match, split.after]).toEqual(parts);
});

test.each([
  ['Alice', 'LI', true],
  ['Alice', ' li', false],
  ['', 'li', false],
  [undefined, 'li', false],
  ['Alice', '', false],
])('%s matches "%s": %s', (text, keyword, matches) => {
  expect(matchesKeyword(text, keyword)).toBe(matches);
});

test('hits gather by conversation, the newest first', () => {
  const hit = (convId: string, ts: number, id = `${convId}${ts}`) =>
    ({ id, convId, ts, convName: `${convId}${ts}` }) as MessageSearchHit;
  const found = [hit('A', 5), hit('B', 9), hit('A', 7), hit('C', 7), hit('A', 5, 'twin')];
  expect(
    groupHitsByConversation(found).map(({ hits, ...group }) => [
      group.convName,
      group.latest.id,
      group.count,
      hits.map(({ id }) => id).join(' '),
    ]),
  ).toEqual([
    ['B9', 'B9', 1, 'B9'],
    ['A7', 'A7', 3, 'A7 A5 twin'],
    ['C7', 'C7', 1, 'C7'],
  ]);
});
