import { expect, test } from 'vitest';
import { formatFileNameForDisplay, splitFileNameDisplay } from './file-name-display';

test.each([
  ['report.final.pdf', 'report', '.final', '.pdf'],
  ['notes.txt', 'notes', '', '.txt'],
  ['README', 'README', '', ''],
  ['.env', '.env', '', ''],
  ['photo.', 'photo.', '', ''],
  ['.hidden.pdf', '.hidden', '', '.pdf'],
  ['a..pdf', 'a.', '', '.pdf'],
  ['a.b.c.d', 'a.b', '.c', '.d'],
  ['Letter to Miller Inc. of May.pdf', 'Letter to Miller Inc. of May', '', '.pdf'],
])('%s is cut into %s, %s and %s', (name, stem, qualifier, extension) => {
  expect(splitFileNameDisplay(name)).toEqual({ stem, qualifier, extension });
});

test('marks that turn letters around are shown', () => {
  expect(formatFileNameForDisplay('a\u202Efdp.exe\u061C')).toBe('a[U+202E]fdp.exe[U+061C]');
});
