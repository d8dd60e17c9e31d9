import { expect, test } from 'vitest';
import {
  identityFieldLength,
  limitIdentityField,
  limitIdentityFieldEdit,
  limitIdentityFieldTyping,
  NICKNAME_MAX_UNITS,
} from './identity-field';

test.each([
  ['ab', 2],
  ['中文', 4],
  ['한글', 4],
  ['Ａ', 2],
  ['e\u0301', 1],
  ['①', 1],
  ['𠀀', 2],
  ['🇫🇷', 2],
  ['1\uFE0F\u20E3', 2],
  ['👨‍👩‍👧', 2],
  ['❤\uFE0F', 2],
  ['❤', 1],
])('%s takes %i units', (text, units) => {
  expect(identityFieldLength(text)).toBe(units);
});

test('a text is cut between characters only', () => {
  expect(limitIdentityField('中'.repeat(11), NICKNAME_MAX_UNITS)).toBe('中'.repeat(10));
  expect(limitIdentityField('ab👨‍👩‍👧c', 3)).toBe('ab');
});

test.each([
  ['what fits is taken', 'ab', 'abc', 'abc'],
  ['a paste in the middle is cut, not what follows', 'abcdefgh', 'abcd12345efgh', 'abcd12efgh'],
  ['a full field takes nothing more', 'abcdefghij', 'abcde!fghij', 'abcdefghij'],
  ['half a wide character does not fit', 'abcdefghi', 'abc中defghi', 'abcdefghi'],
  ['what replaces a selection gets its room', 'abcdefghij', 'ab中中中中ij', 'ab中中中ij'],
  ['a repeated character counts once', 'aaaaaaaaa', 'aaaaaaaaaaaa', 'aaaaaaaaaa'],
  ['a name that is too long may get shorter', 'abcdefghijklm', 'abcdefghijkl', 'abcdefghijkl'],
])('%s', (_, before, after, kept) => {
  expect(limitIdentityFieldEdit(before, after, 10)).toBe(kept);
});

test('the last character can be typed by its sound', () => {
  const nine = '中'.repeat(9);
  const type = (next: string) => limitIdentityFieldTyping(nine, next, NICKNAME_MAX_UNITS);
  expect(type(`${nine}zhuang`)).toBe(`${nine}zhuang`);
  expect(limitIdentityFieldTyping('a'.repeat(20), 'a'.repeat(21), NICKNAME_MAX_UNITS)).toBe(
    'a'.repeat(20),
  );
});
