import { randomUUID } from 'node:crypto';
import { pictureSize } from '@/lib/picture-size';
import { fileSystem } from '@/platform/storage/file-system.node';
import type * as Phones from './image';

/** Without a screen, nothing is ever drawn. */
export const UNPACKS_WHOLE: typeof Phones.UNPACKS_WHOLE = false;

/** Reads the size from the file's header, without decoding the picture. */
export const imageSize: typeof Phones.imageSize = async (uri) => {
  const size = pictureSize(fileSystem.read(uri));
  if (!size) throw new Error(`${uri} is no picture`);
  return size;
};

/** Node can't draw, so the picture is copied as it is. */
export const saveJpeg: typeof Phones.saveJpeg = async (uri) => {
  const folder = `${fileSystem.cacheFolder}ImageManipulator/`;
  fileSystem.makeFolder(folder);
  const file = `${folder}${randomUUID()}.jpg`;
  await fileSystem.copy(uri, file);
  return file;
};
