import { expect, test } from 'vitest';
import { fnv1aUtf16 } from './fnv1a';

test.each([
  ['', 2166136261],
  ['a', 3826002220],
  ['群', 2709020339],
  ['中', 677484088],
])('%j gives %i', (text, hash) => {
  expect(fnv1aUtf16(text)).toBe(hash);
});
