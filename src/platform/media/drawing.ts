import { type ImageManipulatorContext, type ImageRef, SaveFormat } from 'expo-image-manipulator';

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
export const drawJpeg = (drawing: ImageManipulatorContext, quality: number): Promise<string> =>
  draw(
    drawing,
    async (image) => (await image.saveAsync({ compress: quality, format: SaveFormat.JPEG })).uri,
  );
