import { type ImageManipulatorContext, type ImageRef, SaveFormat } from 'expo-image-manipulator';
import { CodedError } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';

/**
 * The disk can only be full if phones say that less than this is free. It is much, because they also
 * count space that no app may use.
 */
const LITTLE_SPACE_BYTES = 1024 ** 3;

/** Draws a picture, passes it to `use` and then releases it. Otherwise it would stay in memory. */
export async function draw<T>(
  drawing: ImageManipulatorContext,
  use: (image: ImageRef) => T | Promise<T>,
): Promise<T> {
  try {
    const image = await drawing.renderAsync();
    try {
      return await use(image);
    } finally {
      image.release();
    }
  } finally {
    drawing.release();
  }
}

/** Saves the drawing in a new file in the cache folder, and resolves to its address. */
export async function drawJpeg(drawing: ImageManipulatorContext, quality: number): Promise<string> {
  const options = { compress: quality, format: SaveFormat.JPEG };
  const { uri } = await draw(drawing, (image) => image.saveAsync(options));
  // If the disk is full, Android saves only a part of the picture, and reports no error.
  if ((fileSystem.freeSpace() ?? 0) > LITTLE_SPACE_BYTES || hasEnd(fileSystem.read(uri)))
    return uri;
  fileSystem.remove(uri);
  throw new CodedError('ENOSPC', 'No space left on device');
}

/** Whether a JPEG contains the two bytes with which its picture ends. */
function hasEnd(jpeg: Uint8Array): boolean {
  let at = jpeg.lastIndexOf(0xd9);
  while (at > 0 && jpeg[at - 1] !== 0xff) at = jpeg.lastIndexOf(0xd9, at - 1);
  return at > 0;
}
