import { randomUUID } from 'node:crypto';
import { fileSystem } from '@/platform/storage/file-system.node';
import type * as Phones from './video-frames';

/** A grey pixel. */
const JPEG =
  '/9j/4AAQSkZJRgABAQAAAQABAAD/2wBDAAMCAgICAgMCAgIDAwMDBAYEBAQEBAgGBgUGCQgKCgkICQkKDA8MCgsOCwkJDRENDg8QEBEQCgwSExIQEw8QEBD/wAALCAABAAEBAREA/8QAFAABAAAAAAAAAAAAAAAAAAAACf/EABQQAQAAAAAAAAAAAAAAAAAAAAD/2gAIAQEAAD8AVN//2Q==';

/** Node can't decode videos, so all of them get the same picture. */
export const saveFirstFrame: typeof Phones.saveFirstFrame = async () => {
  const file = `${fileSystem.cacheFolder}cover-${randomUUID()}.jpg`;
  fileSystem.write(file, Buffer.from(JPEG, 'base64'));
  return file;
};
