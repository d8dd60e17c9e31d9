import { hasCode, messageOf } from '@/lib/errors';
import { ServiceError } from '@/services/http/service-error';

// This module finds the cause of a failed transfer: a full disk, a missing file, or a network error
// that may pass.

/** The space that must stay free during a transfer. */
export const TRANSFER_STORAGE_RESERVE_BYTES = 8 * 1024 * 1024;

/** The bytes that encryption adds to each chunk. */
export const SEAL_BYTES = 16;

export interface StorageSnapshot {
  /** The step of the transfer, for example "download_chunk". */
  stage: string;
  requiredBytes: number;
  /** Missing if the system doesn't report the free space. */
  availableBytes?: number;
}

const MESSAGES = {
  ERR_MEDIA_STORAGE_FULL: 'video storage space is insufficient',
  ERR_VIDEO_TEMP_MISSING: 'video temporary file is missing',
};

export class TransferStorageError extends ServiceError {
  override name = 'TransferStorageError';

  constructor(
    code: keyof typeof MESSAGES,
    readonly storage: StorageSnapshot,
    override readonly cause?: unknown,
  ) {
    super(code, MESSAGES[code]);
  }
}

/**
 * Whether an error, or one inside it, says that the disk is full. Packages wrap the system's errors
 * in their own.
 */
export const isStorageFullError = (error: unknown): boolean =>
  anyInside(
    error,
    (text) => /\bENOSPC\b|No space left on device/i.test(text),
    (part) => hasCode(part, 'ERR_MEDIA_STORAGE_FULL'),
  );

const isMissingFile = (error: unknown): boolean =>
  anyInside(error, (text) => /\bENOENT\b|no such file or directory/i.test(text));

/**
 * The free space that a download needs from the chunk at `start` on. While a chunk is added to the
 * file, the next one is already being downloaded.
 */
export function downloadRequiredBytes(
  sizes: readonly number[],
  start: number,
  onDisk: number,
): number {
  let merged = 0;
  let peak = 0;
  for (const [index, size] of sizes.entries()) {
    merged += size;
    if (index < start) continue;
    const next = sizes[index + 1];
    const arriving = next === undefined ? 0 : next + SEAL_BYTES;
    peak = Math.max(peak, merged + size + SEAL_BYTES + arriving);
  }
  return Math.max(0, peak - onDisk) + TRANSFER_STORAGE_RESERVE_BYTES;
}

export function classifyTransferStorageError(error: unknown, storage: StorageSnapshot): unknown {
  if (hasCode(error, 'ERR_MEDIA_STORAGE_FULL')) return error;
  const isKnownMissing = hasCode(error, 'ERR_VIDEO_TEMP_MISSING');
  const isMissing = isKnownMissing || isMissingFile(error);
  const isShort =
    storage.availableBytes !== undefined && storage.availableBytes < storage.requiredBytes;
  if (isStorageFullError(error) || (isMissing && isShort)) {
    return new TransferStorageError('ERR_MEDIA_STORAGE_FULL', storage, error);
  }
  if (!isMissing || isKnownMissing) return error;
  return new TransferStorageError('ERR_VIDEO_TEMP_MISSING', storage, error);
}

const FINAL_CODE =
  /^(ERR_VIDEO_.*|ERR_MEDIA_.*|ERR_UNABLE_.*|ERR_CANCELLED|ABORT_ERR|EACCES|EPERM|EROFS|ENOENT|EIO)$/;

const NETWORK_CODE =
  /^(ERR_NETWORK|ERR_TIMEOUT|ECONNRESET|ETIMEDOUT|ENETUNREACH|EHOSTUNREACH|ECONNABORTED|ECONNREFUSED)$/;

/**
 * Messages of network errors that have no code. Each phone system and browser words them
 * differently.
 */
const NETWORK_TEXT = new RegExp(
  [
    'network request failed|network error|failed to fetch|fetch failed',
    String.raw`\bfailed to connect to\b|timed? ?out`,
    String.raw`connection\s(reset|closed|refused|aborted)|unexpected end of stream`,
    String.raw`unable to resolve host|socket\s(closed|timeout)|offline`,
  ].join('|'),
  'i',
);

export function isRetryableTransferNetworkError(error: unknown): boolean {
  if (isStorageFullError(error) || isMissingFile(error)) return false;
  const { code, status } = Object(error) as { code?: unknown; status?: unknown };
  const named = typeof code === 'string' ? code : '';
  if (FINAL_CODE.test(named)) return false;
  if (typeof status === 'number') {
    return status === 408 || status === 429 || (status >= 500 && status <= 599);
  }
  return NETWORK_CODE.test(named) || NETWORK_TEXT.test(messageOf(error));
}

/**
 * Whether an error or one of its causes passes one of the given tests. Answers from a server are
 * skipped, because they aren't local problems.
 */
function anyInside(
  error: unknown,
  isText: (text: string) => boolean,
  isPart: (part: object) => boolean = () => false,
  seen = new Set<unknown>(),
): boolean {
  if (typeof error === 'string') return isText(error);
  if (typeof error !== 'object' || error === null || seen.has(error)) return false;
  seen.add(error);
  if (isPart(error)) return true;
  const { status, code, message, cause, nativeError, underlyingError } = error as Record<
    string,
    unknown
  >;
  if (typeof status === 'number' && status >= 400) return false;
  return [code, message, cause, nativeError, underlyingError].some((part) =>
    anyInside(part, isText, isPart, seen),
  );
}
