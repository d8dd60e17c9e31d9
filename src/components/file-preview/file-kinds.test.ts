import { expect, test } from 'vitest';
import { CodedError } from '@/lib/errors';
import { filePreviewFailureReason, filePreviewKind } from './file-kinds';

test.each([
  ['Report.PDF', 'application/octet-stream', 'pdf'],
  ['notes.docx', 'application/pdf', 'docx'],
  ['archive.tar.gz', 'application/zip', 'zip'],
  ['readme', 'text/plain; charset=utf-8', 'text'],
  ['photo', 'Image/PNG', 'unsupported'],
  ['pdf', undefined, 'pdf'],
  ['map.xmind', undefined, 'zip'],
  ['prices.csv', 'application/vnd.ms-excel', 'unsupported'],
  ['drawing.svg', 'image/svg+xml', 'unsupported'],
  ['constructor', undefined, 'unsupported'],
])('%s of the type %s is shown as %s', (name, mime, kind) => {
  expect(filePreviewKind(name, mime)).toBe(kind);
});

test.each<[string, unknown, string]>([
  ['a bare code', 'ERR_TIMEOUT', 'download'],
  ['a file that could not be fetched', new CodedError('ERR_FILE_LOAD'), 'download'],
  [
    'a full device, deep inside',
    new Error('failed', { cause: new Error('No space left on device') }),
    'storage',
  ],
  ['a numeric code', { code: 5 }, 'preview'],
  ['nothing', undefined, 'preview'],
])('%s gives its reason', (_, error, reason) => {
  expect(filePreviewFailureReason(error)).toBe(reason);
});
