import { t } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import { FILE_MAX_BYTES } from '@/services/chat/codecs/media-limits';

// This module checks sizes before anything is copied or sent, so that the user learns at once that
// a file is too large.

export type MediaSizeCheck =
  | { ok: true; size: number }
  | { ok: false; reason: 'unavailable'; maxBytes?: undefined }
  | { ok: false; reason: 'too-large'; maxBytes: number };

type MediaSizeFailure = Extract<MediaSizeCheck, { ok: false }>;

const UNAVAILABLE: MediaSizeCheck = { ok: false, reason: 'unavailable' };

export function checkMediaSize(
  size: number | null | undefined,
  maxBytes: number = FILE_MAX_BYTES,
): MediaSizeCheck {
  if (typeof size !== 'number' || !Number.isFinite(size) || size < 0) return UNAVAILABLE;
  return size > maxBytes ? { ok: false, reason: 'too-large', maxBytes } : { ok: true, size };
}

/** Never fails: errors are part of the result. */
export async function checkLocalMediaSize(uri: string, maxBytes?: number): Promise<MediaSizeCheck> {
  try {
    const file = fileSystem.info(uri);
    if (file && !file.isDirectory) return checkMediaSize(file.size, maxBytes);
    console.warn('[media-size] 文件不存在或是目录:', { uri });
  } catch (error) {
    const { code } = Object(error);
    logFailure('[media-size] 读取文件大小失败:', { uri, code })(error);
  }
  return UNAVAILABLE;
}

/**
 * Separates the items that can be sent from those that are too large or can't be read. Both lists
 * keep the order.
 */
export async function partitionMediaBySize<Item>(
  items: readonly Item[],
  uriOf: (item: Item) => string,
  check: typeof checkLocalMediaSize = checkLocalMediaSize,
  maxBytesOf: (item: Item) => number = () => FILE_MAX_BYTES,
) {
  const accepted: Item[] = [];
  const rejected: { item: Item; reason: MediaSizeFailure['reason']; maxBytes?: number }[] = [];
  const verdicts = await Promise.all(
    items.map(async (item) => ({ item, verdict: await check(uriOf(item), maxBytesOf(item)) })),
  );
  for (const { item, verdict } of verdicts) {
    if (verdict.ok) accepted.push(item);
    else rejected.push({ item, reason: verdict.reason, maxBytes: verdict.maxBytes });
  }
  return { accepted, rejected };
}

export function mediaSizeErrorMessage(
  reason: MediaSizeFailure['reason'] | 'no-space',
  maxBytes: number = FILE_MAX_BYTES,
): string {
  if (reason === 'no-space') return t('存储空间不足，请清理后重试');
  return reason === 'too-large'
    ? t('文件超过{mb}MB，无法发送', { mb: maxBytes / 1024 / 1024 })
    : t('发送失败');
}
