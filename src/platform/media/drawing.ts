import { type ImageManipulatorContext, type ImageRef, SaveFormat } from 'expo-image-manipulator';

/** Releases the picture right after its use. Otherwise phones keep each drawn picture in memory. */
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
