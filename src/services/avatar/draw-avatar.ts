import { logFailure } from '@/lib/errors';
import { loadAvatarImage } from '@/platform/media/avatar-loaders';

/**
 * The largest width and height of the picture of a person or group, in pixels. This is enough to
 * fill the width of a screen.
 */
export const AVATAR_SIDE_MAX = 1280;

/**
 * Makes the copy of a photo that is uploaded. The copy has no metadata, because that also tells
 * where the photo was taken.
 */
export async function drawAvatar(file: string): Promise<string> {
  const { saveJpeg } = await loadAvatarImage();
  return saveJpeg(file, { quality: 0.85, longest: AVATAR_SIDE_MAX });
}

/** A picture as the camera, the photo library or the file dialog returns it. */
export interface ChosenPicture {
  uri: string;
  /** In pixels. 0 if the picture couldn't be measured. */
  width?: number;
}

/**
 * Whether `drawAvatar` can draw the picture. It can't if the file is a vector graphic, is damaged,
 * or has a format that this phone or browser doesn't know.
 */
export async function canDrawAvatar({ uri, width }: ChosenPicture): Promise<boolean> {
  // A known width means that the picture could be read. Phones list some good pictures without one,
  // so these are decoded here.
  if (width) return true;
  const { imageSize } = await loadAvatarImage();
  const size = await imageSize(uri).catch(logFailure('[avatar] chosen picture not drawn:'));
  return size !== undefined;
}
