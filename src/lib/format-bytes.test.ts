import { expect, test } from 'vitest';
import { formatBytes } from './format-bytes';

test.each([
  [undefined, '0 B'],
  [Number.NaN, '0 B'],
  [-5, '0 B'],
  [1, '1 B'],
  [1023, '1023 B'],
  [1075, '1.0 KB'],
  [1280, '1.3 KB'],
  [100 * 1024 - 51, '100.0 KB'],
  [100.5 * 1024, '101 KB'],
  [1024 ** 2 - 1, '1024 KB'],
  [25 * 1024 ** 2, '25.0 MB'],
  [2 ** 50, '1024 TB'],
])('%s bytes read %s', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text);
});
