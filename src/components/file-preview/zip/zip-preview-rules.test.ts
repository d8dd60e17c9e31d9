import { expect, test } from 'vitest';
import { formatArchiveSize } from './archive-size';
import {
  assertZipPreviewSize,
  isSafeZipPath,
  isZipPreviewLimitError,
  ZIP_PREVIEW_MAX_BYTES,
  zipFileCount,
  zipFolderItems,
} from './zip-preview-rules';

const entry = (path: string, size = 1) => ({
  ...{ path, size, isEncrypted: false },
  isDirectory: path.endsWith('/'),
});
const rows = (paths: string[], folder?: string) =>
  zipFolderItems(
    paths.map((path) => entry(path)),
    folder,
  ).map(({ path, childCount }) => `${path} ${childCount}`);

test('only paths that stay in their folder are safe', () => {
  for (const path of ['report.pdf', 'docs/a.txt', 'docs/', 'a..b/.c', '…/a b#1'])
    expect([path, isSafeZipPath(path)]).toEqual([path, true]);
  const outside = ['', '/etc/x', 'C:x', 'c:/x', 'a\\b', 'a//b', './a', 'a/./b', '../a', 'a/../b'];
  for (const path of [...outside, 'a/..', '..', 'a\0', 'a\n/../b'])
    expect([path, isSafeZipPath(path)]).toEqual([path, false]);
});

test('all files together have one limit, also those that are never shown', () => {
  const full = [entry('a', ZIP_PREVIEW_MAX_BYTES - 1), entry('../b', 1), entry('c/', Number.NaN)];
  expect(() => assertZipPreviewSize(full)).not.toThrow();
  const tooLarge = () => assertZipPreviewSize([...full, entry('d', 1)]);
  expect(tooLarge).toThrow(expect.toSatisfy(isZipPreviewLimitError));
  for (const size of [1.5, -1, Number.NaN, 2 ** 53])
    expect(() => assertZipPreviewSize([entry('a', size)])).toThrow('ERR_INVALID_ZIP_SIZE');
});

test('a folder shows what lies directly in it, folders first', () => {
  const paths = ['b.txt', 'docs/readme.txt', 'docs/img/a.png', 'docs/img/b.png', 'A.txt', '../out'];
  expect(rows(paths)).toEqual(['docs/ 2', 'A.txt 0', 'b.txt 0']);
  expect(rows(paths, 'docs/')).toEqual(['docs/img/ 2', 'docs/readme.txt 0']);
  expect(rows(paths, 'img/')).toEqual([]);
  expect(rows(['docs/', 'docs/a.txt'])).toEqual(['docs/ 1']);
  expect(rows(['a', 'a/b'])).toEqual(['a/ 1', 'a 0']);
  expect(zipFileCount(paths.map((path) => entry(path)))).toBe(5);
  expect(zipFolderItems([entry('a', 1), entry('a', 2)])).toMatchObject([{ size: 1 }]);
});

test.each([
  [1023, '1023 B'],
  [1536, '2 KB'],
  [1_048_575, '1024 KB'],
  [1_048_576, '1.0 MB'],
  [5 * 1024 ** 3, '5120.0 MB'],
])('%d bytes are %s', (bytes, text) => expect(formatArchiveSize(bytes)).toBe(text));
