import { ImageManipulator } from 'expo-image-manipulator';
import { draw, drawJpeg } from './drawing';

export interface JpegOptions {
  /** From 0 to 1. */
  quality: number;
  /** With one side given, the other follows. */
  width?: number;
  height?: number;
}

/** Pixels as shown. Fails when the file is no picture. */
export const imageSize = (uri: string): Promise<{ width: number; height: number }> =>
  draw(ImageManipulator.manipulate(uri), ({ width, height }) => ({ width, height }));

/** Draws a picture anew, so nothing but its pixels stays. Gives a new file in the cache folder. */
export async function saveJpeg(
  uri: string,
  { quality, width, height }: JpegOptions,
): Promise<string> {
  const drawing = ImageManipulator.manipulate(uri);
  if (width || height) drawing.resize({ width, height });
  return drawJpeg(drawing, quality);
}
