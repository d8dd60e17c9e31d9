import { fileBlob, fileSystem } from '@/platform/storage/file-system.web';
import type * as Phones from './image';

export const imageSize: typeof Phones.imageSize = async (uri) => {
  const picture = await createImageBitmap(await blobAt(uri));
  const { width, height } = picture;
  picture.close();
  return { width, height };
};

export const saveJpeg: typeof Phones.saveJpeg = async (uri, { quality, width, height }) => {
  const picture = await createImageBitmap(await blobAt(uri), {
    resizeWidth: width,
    resizeHeight: height,
    resizeQuality: 'high',
  });
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  const drawing = canvas.getContext('2d');
  if (!drawing) throw new Error('No canvas to draw on');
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
  const source = URL.createObjectURL(jpeg);
  try {
    await fileSystem.copy(source, file);
  } finally {
    URL.revokeObjectURL(source);
  }
  return file;
};

const blobAt = async (uri: string): Promise<Blob> =>
  uri.startsWith('file:') ? fileBlob(uri) : (await fetch(uri)).blob();
