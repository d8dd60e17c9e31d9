import { t } from '@/i18n/i18n';
import { LISTS_PICTURES } from '@/platform/media/media-library';
import * as systemUi from '@/services/app-lock/system-ui';
import { removeChosenCopy } from '@/services/media/media-folders';
import {
  checkLocalMediaSize,
  checkMediaSize,
  type MediaSizeCheck,
  mediaSizeErrorMessage,
} from '@/services/media/media-size';
import { FILE_MAX_BYTES, FILE_TRANSFER_MAX_BYTES } from './codecs/media-limits';

interface PickedMedia {
  uri: string;
  mime: string;
  /** The width of a picture, in pixels. */
  width?: number;
  height?: number;
  meta?: { kind: 'file'; name: string; size: number };
}

interface Refusal {
  ok: false;
  reason: 'canceled' | 'no-permission' | 'too-large' | 'unavailable';
  /** An error text for the user. Missing if the user cancelled. */
  message?: string;
  /** The missing permission, if the screen should explain to the user why the app needs it. */
  scene?: 'camera';
}

export type MediaPickResult = { ok: true; media: PickedMedia } | Refusal;

const CANCELED: Refusal = { ok: false, reason: 'canceled' };

/** Takes a picture. In a browser on a computer, this opens a file dialog instead. */
export async function pickFromCamera(): Promise<MediaPickResult> {
  const { mayTakePictures } = await import('@/platform/media/image-picker');
  if (!(await systemUi.withSystemUI(mayTakePictures))) {
    return { ok: false, reason: 'no-permission', message: t('需要相机权限'), scene: 'camera' };
  }
  const picture = await systemUi.pickFromCamera({ quality: 0.85 });
  if (!picture) return CANCELED;

  const { uri, mimeType, width, height } = picture;
  if (!LISTS_PICTURES && width === 0) {
    const message = t('此浏览器无法显示这张图片，请作为文件发送');
    return { ok: false, reason: 'unavailable', message };
  }
  const check = await checkLocalMediaSize(uri, FILE_MAX_BYTES);
  if (!check.ok) return refusal(check, FILE_MAX_BYTES);
  return { ok: true, media: { uri, mime: mimeType || 'image/jpeg', width, height } };
}

/** Lets the user choose one file of any type. */
export async function pickDocument(): Promise<MediaPickResult> {
  const picker = await import('@/platform/media/document-picker');
  const document = await systemUi.withSystemUI(picker.pickDocument);
  if (!document) return CANCELED;

  const { uri, name, size, mimeType } = document;
  const check =
    size !== null && size >= 0
      ? checkMediaSize(size, FILE_TRANSFER_MAX_BYTES)
      : await checkLocalMediaSize(uri, FILE_TRANSFER_MAX_BYTES);
  if (!check.ok) {
    removeChosenCopy(uri);
    return refusal(check, FILE_TRANSFER_MAX_BYTES);
  }
  const meta = { kind: 'file', name, size: check.size } as const;
  return { ok: true, media: { uri, mime: mimeType || 'application/octet-stream', meta } };
}

const refusal = (
  { reason }: Extract<MediaSizeCheck, { ok: false }>,
  maxBytes: number,
): Refusal => ({ ok: false, reason, message: mediaSizeErrorMessage(reason, maxBytes) });
