import { CodedError } from '@/lib/errors';
import { fileBlob, fileSystem } from '@/platform/storage/file-system.web';
import type * as Phones from './image';

export const UNPACKS_WHOLE: typeof Phones.UNPACKS_WHOLE = true;

export const imageSize: typeof Phones.imageSize = async (uri) => {
  const picture = await createImageBitmap(await blobAt(uri));
  const { width, height } = picture;
  picture.close();
  return { width, height };
};

export const saveJpeg: typeof Phones.saveJpeg = async (uri, { quality, longest, ...sides }) => {
  const source = await blobAt(uri);
  const picture = longest ? await drawnWithin(source, longest) : await drawn(source, sides);
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  const drawing = canvas.getContext('2d');
  if (!drawing) throw new Error('No canvas to draw on');
  refuseFalsePixels(drawing);
  // Transparent parts of a picture would otherwise be black.
  drawing.fillStyle = '#ffffff';
  drawing.fillRect(0, 0, canvas.width, canvas.height);
  drawing.drawImage(picture, 0, 0);
  picture.close();
  const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality });

  // Phones, too, save the JPEGs that they create in a folder of this name, so the same cleanup of
  // temporary files removes them.
  const folder = `${fileSystem.cacheFolder}ImageManipulator/`;
  fileSystem.makeFolder(folder);
  const file = `${folder}${crypto.randomUUID()}.jpg`;
  const address = URL.createObjectURL(jpeg);
  try {
    await fileSystem.copy(address, file);
  } finally {
    URL.revokeObjectURL(address);
  }
  return file;
};

/**
 * Throws if this browser gives out other pixels than were drawn, as some do against tracking. Other
 * people would get stripes instead of the picture. Browsers that change each pixel only slightly do
 * no harm. Call this before anything is drawn.
 */
export function refuseFalsePixels(drawing: OffscreenCanvasRenderingContext2D): void {
  const { data } = drawing.getImageData(0, 0, 1, 1);
  if (data.some((channel) => channel > 15)) throw new CodedError('ERR_CANVAS_UNREADABLE');
}

const drawn = (
  source: Blob | ImageBitmap,
  { width, height }: { width?: number; height?: number },
) => createImageBitmap(source, { resizeWidth: width, resizeHeight: height, resizeQuality: 'high' });

async function drawnWithin(file: Blob, longest: number): Promise<ImageBitmap> {
  const whole = await createImageBitmap(file);
  const scale = longest / Math.max(whole.width, whole.height);
  if (scale >= 1) return whole;
  const [width, height] = [whole.width * scale, whole.height * scale].map(Math.round);
  const small = await drawn(whole, { width, height });
  whole.close();
  return small;
}

const blobAt = async (uri: string): Promise<Blob> =>
  uri.startsWith('file:') ? fileBlob(uri) : (await fetch(uri)).blob();
