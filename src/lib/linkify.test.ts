import { expect, test } from 'vitest';
import { hasLink, linkifySegments } from './linkify';

test.each([
  ['没有链接 a.b javascript://x data:text/html,x', []],
  ['看https://a.b/c?d=1，再看 HTTP://C.D/😂', ['https://a.b/c?d=1', 'http://c.d/']],
  ['It is at https://a.b/c. Or (https://a.b/d)?', ['https://a.b/c', 'https://a.b/d']],
  ['https://: https://a.b', ['https://a.b/']],
  ['(https://a.b/Mercury_(planet)), see?', ['https://a.b/Mercury_(planet)']],
  ['看https://a.b/wiki/2008年', ['https://a.b/wiki/2008']],
  [
    '看https://a.b/北京2008年奥运会/x，再看https://a.b看',
    [`https://a.b/${encodeURI('北京2008年奥运会')}/x`, 'https://a.b/'],
  ],
  [
    'https://a.b/cを見て https://a.b/d입니다 https://a.bครับ',
    ['https://a.b/c', 'https://a.b/d', 'https://a.b/'],
  ],
  ['https://a.b/wiki/서울', [`https://a.b/wiki/${encodeURI('서울')}`]],
  [
    '打开“https://a.b/c”看看, «https://a.b/d» ‘https://a.b/e’',
    ['https://a.b/c', 'https://a.b/d', 'https://a.b/e'],
  ],
  ['看https://a.b/c……谢谢，https://a.b/d——好', ['https://a.b/c', 'https://a.b/d']],
  ['انظر https://a.b/c، ثم https://a.b/d؟', ['https://a.b/c', 'https://a.b/d']],
  ['https://a.b/Michelson–Morley', [`https://a.b/${encodeURI('Michelson–Morley')}`]],
  // The invisible marks would draw the second link before the first.
  ['https://e.co/a\u200f?\u200fhttps://bank.com', ['https://e.co/a', 'https://bank.com/']],
  ['', []],
])('the links in %j', (text, urls) => {
  const segments = linkifySegments(text);
  expect(segments.flatMap(({ url }) => url ?? [])).toEqual(urls);
  expect(segments.map((segment) => segment.text).join('')).toBe(text);
  expect(hasLink(text)).toBe(urls.length > 0);
});

test('a link full of punctuation is found soon', { timeout: 5000 }, () => {
  expect(hasLink(`https://a.b/${'!'.repeat(200_000)}x`)).toBe(true);
});
