import { BAD_FORMAT, fail } from './common';
import { openCompoundFile } from './compound-file';
import { docLock } from './doc';
import { ooxmlLock } from './ooxml';
import { pptLock } from './ppt';
import { xlsLock } from './xls';

const FAMILIES = [
  { stream: 'EncryptedPackage', format: 'ooxml', lockOf: ooxmlLock },
  { stream: 'WordDocument', format: 'doc', lockOf: docLock },
  { stream: 'PowerPoint Document', format: 'ppt', lockOf: pptLock },
  { stream: 'Workbook', format: 'xls', lockOf: xlsLock },
  { stream: 'Book', format: 'xls', lockOf: xlsLock },
] as const;

/**
 * Finds out a document's format and whether it is encrypted. Throws if the encryption isn't
 * supported, so that the user isn't asked for a password in vain.
 */
export function inspect(bytes: Uint8Array) {
  const { format, unlock } = open(bytes);
  return { format, encrypted: unlock !== undefined };
}

/**
 * Decrypts a document. `bytes` may be overwritten if the password is right. The result is never
 * longer than the input.
 */
export const decrypt = (bytes: Uint8Array, password: string): Uint8Array =>
  open(bytes).unlock?.(password) ?? fail(BAD_FORMAT);

/** Returns the code that tells the app why the engine couldn't do what it was asked to. */
export function category(error: unknown) {
  // A `RangeError` means that a position or length in the file points outside the file.
  if (error instanceof RangeError) return BAD_FORMAT;
  return (error as { code?: string } | undefined)?.code ?? 'ERR_OFFICE_PREVIEW';
}

function open(bytes: Uint8Array) {
  const file = openCompoundFile(bytes);
  const { format, lockOf } = FAMILIES.find(({ stream }) => file.has(stream)) ?? fail(BAD_FORMAT);
  return { format, unlock: lockOf(file) };
}
