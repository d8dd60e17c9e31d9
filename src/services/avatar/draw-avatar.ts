import { loadAvatarImage } from '@/platform/media/avatar-loaders';

/**
 * The largest width and height of an uploaded picture, in pixels. This is enough to fill the width
 * of a screen.
 */
const SIDE_MAX = 1280;

/**
 * Makes the copy of a photo that is uploaded. The copy has no metadata, because that also tells
 * where the photo was taken.
 */
export async function drawAvatar(file: string): Promise<string> {
  const { imageSize, saveJpeg } = await loadAvatarImage();
  const { width, height } = await imageSize(file);
  const isWide = width >= height;
  const side = Math.min(SIDE_MAX, isWide ? width : height);
  return saveJpeg(file, { quality: 0.85, ...(isWide ? { width: side } : { height: side }) });
}
