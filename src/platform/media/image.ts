import { ImageManipulator, SaveFormat } from 'expo-image-manipulator';
import { Platform } from 'react-native';
import { fileSystem } from '@/platform/storage/file-system';
import { draw, drawJpeg } from './drawing';
import { onWhite } from './white-ground';

interface Sides {
  width: number;
  height: number;
}

export interface JpegOptions {
  /** From 0 to 1. */
  quality: number;
  /** If only one side is given, the picture keeps its proportions. */
  width?: number;
  height?: number;
  /** The most pixels on the longer side. The picture never gets larger than it is. */
  longest?: number;
}

/**
 * Whether views unpack the whole picture each time they show it. Phones unpack only as many pixels
 * as they draw.
 */
export const UNPACKS_WHOLE: boolean = false;

/** The size in pixels, with the picture upright. Rejects if the file is no picture. */
export const imageSize = (uri: string): Promise<Sides> =>
  draw(ImageManipulator.manipulate(uri), ({ width, height }) => ({ width, height }));

/**
 * Draws a picture anew, so that the new file holds nothing but its pixels. The file is in the cache
 * folder.
 */
export async function saveJpeg(
  uri: string,
  { quality, longest, ...sides }: JpegOptions,
): Promise<string> {
  const { width, height } = longest ? await sideWithin(uri, longest) : sides;
  const drawing = ImageManipulator.manipulate(uri);
  if (width || height) drawing.resize({ width, height });
  if (Platform.OS !== 'android' || !mayBeTransparent(uri)) return drawJpeg(drawing, quality);

  // Transparent parts of a picture would be black in a JPEG, so it is drawn as a PNG first and then
  // put on white.
  const png = await draw(drawing, (image) => image.saveAsync({ format: SaveFormat.PNG }));
  const bmp = `${png.uri}.bmp`;
  try {
    const opaque = await onWhite(fileSystem.read(png.uri));
    if (opaque) fileSystem.write(bmp, opaque);
    return await drawJpeg(ImageManipulator.manipulate(opaque ? bmp : png.uri), quality);
  } finally {
    for (const file of [png.uri, bmp]) fileSystem.remove(file);
  }
}

async function sideWithin(uri: string, longest: number): Promise<Partial<Sides>> {
  const { width, height } = await imageSize(uri);
  return width >= height
    ? { width: Math.min(longest, width) }
    : { height: Math.min(longest, height) };
}

/**
 * Whether the file is a PNG, a WebP or a GIF. Some files of the photo library can't be read and
 * count as opaque.
 */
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
