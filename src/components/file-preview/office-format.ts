import { CodedError } from '@/lib/errors';

export type OfficeKind = 'doc' | 'docx' | 'ppt' | 'pptx' | 'sheet';

/**
 * "cfb", the compound file, contains older formats and all encrypted documents; "zip" contains
 * newer documents without encryption.
 */
export type OfficeContainer = 'cfb' | 'zip';

/** The document's format, as recognised by the Office engine. */
export type OfficeFormat = 'doc' | 'ppt' | 'xls' | 'ooxml';

/** Documents pass between the app and the Office engine's hidden page in pieces of this size. */
export const OFFICE_BRIDGE_CHUNK_BYTES = 256 * 1024;

export const OFFICE_UNSUPPORTED_ENCRYPTION = 'ERR_OFFICE_UNSUPPORTED_ENCRYPTION';

/** Error codes of the Office preview, both from the app and from the Office engine. */
const KNOWN_CODES = new Set([
  'ERR_OFFICE_FORMAT',
  'ERR_OFFICE_SIZE',
  'ERR_OFFICE_READ',
  'ERR_OFFICE_WRITE',
  'ERR_OFFICE_BRIDGE',
  'ERR_OFFICE_WEBVIEW',
  'ERR_OFFICE_WORKER',
  'ERR_OFFICE_WORKER_UNAVAILABLE',
  'ERR_OFFICE_TIMEOUT',
  'ERR_OFFICE_WRONG_PASSWORD',
  OFFICE_UNSUPPORTED_ENCRYPTION,
  'ERR_OFFICE_PREVIEW',
]);

const COMPOUND_FILE = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1];
const ZIP_ENTRY = [0x50, 0x4b, 0x03, 0x04];

const FORMATS: Record<OfficeKind, readonly OfficeFormat[]> = {
  doc: ['doc'],
  ppt: ['ppt'],
  sheet: ['xls', 'ooxml'],
  docx: ['ooxml'],
  pptx: ['ooxml'],
};

export const officeError = (code: string): CodedError => new CodedError(code);

/** Returns a known error code unchanged, and "ERR_OFFICE_PREVIEW" for any other value. */
export const knownOfficeCode = (code: unknown): string =>
  typeof code === 'string' && KNOWN_CODES.has(code) ? code : 'ERR_OFFICE_PREVIEW';

/**
 * Tells by the file's first 8 bytes whether it is a compound file or a zip file. Throws if it can't
 * be an Office document of this kind.
 */
export function officeContainer(head: Uint8Array, kind: OfficeKind): OfficeContainer {
  const beginsWith = (signature: number[]) => signature.every((byte, at) => head[at] === byte);
  if (beginsWith(COMPOUND_FILE)) return 'cfb';
  if (beginsWith(ZIP_ENTRY) && kind !== 'doc' && kind !== 'ppt') return 'zip';
  throw officeError('ERR_OFFICE_FORMAT');
}

export const officeFormatMatches = (kind: OfficeKind, format: unknown): format is OfficeFormat =>
  (FORMATS[kind] as readonly unknown[]).includes(format);
