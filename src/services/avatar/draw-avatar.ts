import { loadAvatarImage } from '@/platform/media/avatar-loaders';

/** Enough pixels for the full width of a screen. */
const SIDE_MAX = 1280;

/** Returns a copy without metadata, because a photo also says where it was taken. */
export async function drawAvatar(file: string): Promise<string> {
  const { imageSize, saveJpeg } = await loadAvatarImage();
  const { width, height } = await imageSize(file);
  const isWide = width >= height;
  const side = Math.min(SIDE_MAX, isWide ? width : height);
  return saveJpeg(file, { quality: 0.85, ...(isWide ? { width: side } : { height: side }) });
}
