import { CodedError, logFailure } from '@/lib/errors';
import { saveJpeg } from '@/platform/media/image';
import { fileSystem } from '@/platform/storage/file-system';
import { THUMBNAIL_MAX_BYTES } from '@/services/chat/codecs/media-items';

const MOST_PIXELS = 200;
const QUALITY = 0.65;

/**
 * Makes a small JPEG of a picture. Drawing it anew removes the data about the place and the camera.
 */
export async function imagePreviewBytes(uri: string, w?: number, h?: number): Promise<Uint8Array> {
  const size =
    w && h && h > w
      ? { height: Math.min(h, MOST_PIXELS) }
      : { width: Math.min(w || MOST_PIXELS, MOST_PIXELS) };
  const file = await saveJpeg(uri, { quality: QUALITY, ...size });
  try {
    const bytes = fileSystem.read(file);
    if (bytes.length > THUMBNAIL_MAX_BYTES) throw new CodedError('ERR_IMAGE_PREVIEW_TOO_LARGE');
    return bytes;
  } finally {
    try {
      fileSystem.remove(file);
    } catch (error) {
      logFailure('[image-preview] cleanup_failed')(error);
    }
  }
}
