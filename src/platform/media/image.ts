import { ImageManipulator, SaveFormat } from 'expo-image-manipulator';
import { Platform } from 'react-native';
import { fileSystem } from '@/platform/storage/file-system';
import { draw, drawJpeg } from './drawing';
import { onWhite } from './white-ground';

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
  if (Platform.OS !== 'android' || !mayBeTransparent(uri)) return drawJpeg(drawing, quality);

  // There a JPEG is black where nothing is drawn.
  const png = await draw(drawing, (image) => image.saveAsync({ format: SaveFormat.PNG }));
  const bmp = `${png.uri}.bmp`;
  try {
    const opaque = onWhite(fileSystem.read(png.uri));
    if (opaque) fileSystem.write(bmp, opaque);
    return await drawJpeg(ImageManipulator.manipulate(opaque ? bmp : png.uri), quality);
  } finally {
    for (const file of [png.uri, bmp]) fileSystem.remove(file);
  }
}

/** Whether it is a PNG, a WebP or a GIF. Those of the library can't always be looked into. */
function mayBeTransparent(uri: string): boolean {
  try {
    const file = fileSystem.open(uri, 'read');
    try {
      return ['\x89PNG', 'RIFF', 'GIF8'].includes(String.fromCharCode(...file.read(4)));
    } finally {
      file.close();
    }
  } catch {
    return false;
  }
}
