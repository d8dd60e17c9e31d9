import { ImageManipulator, SaveFormat } from 'expo-image-manipulator';

export interface JpegOptions {
  /** From 0 to 1. */
  quality: number;
  /** With one side given, the other follows. */
  width?: number;
  height?: number;
}

/** Pixels as shown. Fails when the file is no picture. */
export async function imageSize(uri: string): Promise<{ width: number; height: number }> {
  const image = await ImageManipulator.manipulate(uri).renderAsync();
  const { width, height } = image;
  image.release();
  return { width, height };
}

/** Draws a picture anew, so nothing but its pixels stays. Gives a new file in the cache folder. */
export async function saveJpeg(
  uri: string,
  { quality, width, height }: JpegOptions,
): Promise<string> {
  const drawing = ImageManipulator.manipulate(uri);
  if (width || height) drawing.resize({ width, height });
  const image = await drawing.renderAsync();
  try {
    return (await image.saveAsync({ compress: quality, format: SaveFormat.JPEG })).uri;
  } finally {
    image.release();
  }
}
