import { expect, test } from 'vitest';
import {
  classifyTransferStorageError,
  downloadRequiredBytes,
  isRetryableTransferNetworkError,
  isStorageFullError,
} from './transfer-storage';

const MIB = 1024 * 1024;
const SIZES = [8 * MIB, 8 * MIB, 4 * MIB];

test.each([
  ['from the start', SIZES, 0, 0, 36 * MIB + 32],
  ['for the last chunk', SIZES, 2, 20 * MIB + 16, 12 * MIB],
  ['with all of it there', SIZES, 0, 90 * MIB, 8 * MIB],
  ['for nothing', [], 0, 0, 8 * MIB],
])('space that a download needs %s', (_name, sizes, start, onDisk, needed) => {
  expect(downloadRequiredBytes(sizes, start, onDisk)).toBe(needed);
});

test.each([
  [true, { status: 503 }],
  [true, { status: 429 }],
  [false, { status: 404 }],
  [false, { code: 'ERR_VIDEO_SIZE', status: 503 }],
  [true, { code: 'ECONNRESET' }],
  [true, new Error('Network request failed')],
  [true, new Error('The request timed out')],
  [false, new Error('Bad file')],
  [false, new Error('write failed', { cause: new Error('ENOSPC: no space') })],
  [true, { status: 503, cause: 'ENOSPC' }],
])('%s: another attempt may help after %o', (mayHelp, error) => {
  expect(isRetryableTransferNetworkError(error)).toBe(mayHelp);
});

test('a full disk is found inside, and never in what a server answered', () => {
  const loop: { cause?: unknown } = {};
  loop.cause = { nativeError: { underlyingError: loop, message: 'No space left on device' } };
  expect(isStorageFullError(loop)).toBe(true);
  expect(isStorageFullError({ status: 404, message: 'no space left on device' })).toBe(false);
});

test('a file that vanished while space was short means a full disk', () => {
  const missing = { code: 'ENOENT' };
  const explain = (availableBytes?: number) =>
    classifyTransferStorageError(missing, { stage: 's', requiredBytes: 20, availableBytes });
  expect(explain(1)).toMatchObject({ code: 'ERR_MEDIA_STORAGE_FULL', cause: missing });
  expect(explain()).toMatchObject({ code: 'ERR_VIDEO_TEMP_MISSING', storage: { stage: 's' } });
  const other = new Error('other');
  expect(classifyTransferStorageError(other, { stage: 's', requiredBytes: 20 })).toBe(other);
});
