import { type ImageManipulatorContext, type ImageRef, SaveFormat } from 'expo-image-manipulator';

/** Phones hold each picture whole until it is let go of, and few have room for an album of them. */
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

/** Gives a new file in the cache folder. */
export const drawJpeg = (drawing: ImageManipulatorContext, quality: number): Promise<string> =>
  draw(
    drawing,
    async (image) => (await image.saveAsync({ compress: quality, format: SaveFormat.JPEG })).uri,
  );
