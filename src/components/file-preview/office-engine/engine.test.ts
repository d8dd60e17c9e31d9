import { CFB, read } from '@e965/xlsx';
import { expect, test } from 'vitest';
import {
  letter,
  PASSWORD,
  packedDocument,
  WORD,
  workbook,
} from '@/components/file-preview/document-fixture';
import { lockAgile } from './agile-fixture';
import { category, decrypt, inspect } from './engine';

const codeOf = (task: () => unknown) => {
  try {
    return task();
  } catch (error) {
    return category(error);
  }
};

const holds = (bytes: Uint8Array) => Buffer.from(bytes).includes(WORD, 0, 'utf16le');
const cells = (bytes: Uint8Array) => JSON.stringify(read(bytes).Sheets);

test.each([
  ['doc', 'doc', () => packedDocument('lockedDoc'), holds],
  [
    'xls',
    'xls',
    () => packedDocument('lockedXls'),
    (bytes: Uint8Array) => cells(bytes).includes(WORD),
  ],
  ['docx', 'ooxml', () => packedDocument('lockedDocx'), (bytes: Uint8Array) => bytes[0] === 0x50],
] as const)('opens a locked .%s only with its password', async (_, format, document, isOpen) => {
  const bytes = await document();
  expect(inspect(bytes)).toEqual({ format, encrypted: true });
  expect(codeOf(() => decrypt(bytes, 'wrong'))).toBe('ERR_OFFICE_WRONG_PASSWORD');
  expect(isOpen(decrypt(bytes, PASSWORD))).toBe(true);
});

test('gives back every byte of what Office locks today', async () => {
  const plain = await letter('x'.repeat(100), [], { noise: crypto.randomUUID().repeat(999) });
  const locked = lockAgile(plain, PASSWORD);
  expect(codeOf(() => decrypt(locked.slice(), 'wrong'))).toBe('ERR_OFFICE_WRONG_PASSWORD');
  expect(decrypt(locked, PASSWORD)).toEqual(plain);
});

test('says what it cannot open', async () => {
  const unknown = CFB.utils.cfb_new();
  CFB.utils.cfb_add(unknown, '/EncryptedPackage', Buffer.alloc(9000));
  const byServer = new Uint8Array(CFB.write(unknown, { type: 'buffer' }) as Buffer);
  expect(codeOf(() => inspect(byServer))).toBe('ERR_OFFICE_UNSUPPORTED_ENCRYPTION');
  const plain = workbook([[WORD]], 'biff8');
  expect(inspect(plain)).toEqual({ format: 'xls', encrypted: false });
  for (const length of [8, 600, 1500]) {
    expect(codeOf(() => inspect(plain.slice(0, length)))).toBe('ERR_OFFICE_FORMAT');
  }
});
