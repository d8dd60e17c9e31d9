import { expect, test } from 'vitest';
import { isBuiltinAvatarUri } from '@/services/avatar/avatar-ref';
import { builtinAvatarFor, builtinAvatarIdFor } from './builtin-avatar-uri';
import { AVATAR_GROUPS, BUILTIN_AVATARS, builtinAvatarById } from './builtin-avatars';

test('the catalog never changes its length or order', () => {
  expect(AVATAR_GROUPS.map(({ slug, items }) => `${slug} ${items.length}`)).toEqual([
    'animals 12',
    'mood 12',
    'clay 12',
    'sprout 12',
    'thumb 12',
    'morvy 12',
  ]);
  expect(BUILTIN_AVATARS[0]?.id).toBe('animals-01');
  expect(BUILTIN_AVATARS.at(-1)?.id).toBe('morvy-12');
});

test.each(['', 'mood-1', 'MOOD-01', 'mood-01 ', 'thumb-13'])('there is no picture %j', (id) => {
  expect(builtinAvatarById(id)).toBeUndefined();
});

test.each([
  ['', 'morvy-02'],
  ['中', 'mood-05'],
  ['did:zq:00000000000000000000000000000001', 'morvy-11'],
])('the seed %j picks %s', (seed, id) => {
  expect(builtinAvatarIdFor(seed)).toBe(id);
  expect(builtinAvatarById(id)).toBe(builtinAvatarFor(seed));
});

test.each([
  ['builtin:', true],
  ['builtin:mood-03', true],
  ['Builtin:mood-01', false],
  ['file:///avatar.jpg', false],
  ['', false],
  [null, false],
])('%j names a built-in picture: %s', (uri, expected) => {
  expect(isBuiltinAvatarUri(uri)).toBe(expected);
});
