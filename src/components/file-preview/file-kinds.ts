import { isStorageFullError } from '@/services/media/transfer/transfer-storage';

export type FilePreviewKind =
  | 'pdf'
  | 'doc'
  | 'docx'
  | 'ppt'
  | 'pptx'
  | 'sheet'
  | 'text'
  | 'zip'
  | 'image'
  | 'video'
  | 'unsupported';

/** The device is full, the download failed, or the downloaded file can't be shown. */
export type FilePreviewFailureReason = 'storage' | 'download' | 'preview';

const BY_EXTENSION = new Map<string, FilePreviewKind>([
  ['pdf', 'pdf'],
  ['doc', 'doc'],
  ['docx', 'docx'],
  ['ppt', 'ppt'],
  ['pptx', 'pptx'],
  ['xls', 'sheet'],
  ['xlsx', 'sheet'],
  ['txt', 'text'],
  ['zip', 'zip'],
  ['xmind', 'zip'],
  ['png', 'image'],
  ['jpg', 'image'],
  ['jpeg', 'image'],
  ['gif', 'image'],
  ['webp', 'image'],
  ['mp4', 'video'],
  ['mov', 'video'],
  ['m4v', 'video'],
]);

const BY_MIME = new Map<string, FilePreviewKind>([
  ['application/pdf', 'pdf'],
  ['application/msword', 'doc'],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'docx'],
  ['application/vnd.ms-powerpoint', 'ppt'],
  ['application/vnd.openxmlformats-officedocument.presentationml.presentation', 'pptx'],
  ['application/vnd.ms-excel', 'sheet'],
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'sheet'],
  ['application/zip', 'zip'],
  ['application/x-zip-compressed', 'zip'],
  // Vector graphics are never drawn, because a few lines can keep a phone busy for ever.
  ['image/svg+xml', 'unsupported'],
]);

const BY_MIME_START: [string, FilePreviewKind][] = [
  ['text/plain', 'text'],
  ['image/', 'image'],
  ['video/', 'video'],
];

/**
 * The kind of viewer for a file. It depends on the name's extension. The MIME type only counts if
 * the extension is unknown.
 */
export function filePreviewKind(name: string, mime = ''): FilePreviewKind {
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  // On computers with Excel, browsers report .csv files as workbooks, but they can't be opened as
  // such.
  const byMime = extension === 'csv' ? undefined : BY_MIME.get(mime);
  const byStart = () => BY_MIME_START.find(([start]) => mime.startsWith(start))?.[1];
  return BY_EXTENSION.get(extension) ?? byMime ?? byStart() ?? 'unsupported';
}

const DOWNLOAD_CODES = new Set(['ERR_FILE_LOAD', 'ERR_DOWNLOAD', 'ERR_NETWORK', 'ERR_TIMEOUT']);

export function filePreviewFailureReason(error: unknown): FilePreviewFailureReason {
  if (isStorageFullError(error)) return 'storage';
  return DOWNLOAD_CODES.has(filePreviewErrorCode(error) ?? '') ? 'download' : 'preview';
}

/**
 * The code of an error. Strings are returned as they are, because viewers report no error objects.
 */
export function filePreviewErrorCode(error: unknown): string | undefined {
  if (typeof error === 'string') return error;
  const { code } = Object(error) as { code?: unknown };
  return typeof code === 'string' ? code : undefined;
}
