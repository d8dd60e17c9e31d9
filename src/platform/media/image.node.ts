import { randomUUID } from 'node:crypto';
import { fileSystem } from '@/platform/storage/file-system.node';
import type * as Phones from './image';

/** Reads the size where the picture says it, and leaves the pixels alone. */
export const imageSize: typeof Phones.imageSize = async (uri) => {
  const file = Buffer.from(fileSystem.read(uri));
  const size = sizeOfPng(file) ?? sizeOfWebP(file) ?? sizeOfJpeg(file);
  if (!size) throw new Error(`${uri} is no picture`);
  return size;
};

/** Nothing here can draw, so the picture stays as it is. */
export const saveJpeg: typeof Phones.saveJpeg = async (uri) => {
  const folder = `${fileSystem.cacheFolder}ImageManipulator/`;
  fileSystem.makeFolder(folder);
  const file = `${folder}${randomUUID()}.jpg`;
  await fileSystem.copy(uri, file);
  return file;
};

type Size = { width: number; height: number } | null;

const textAt = (file: Buffer, start: number, end: number): string =>
  file.toString('latin1', start, end);

const sizeOfPng = (file: Buffer): Size =>
  file.length >= 24 && textAt(file, 1, 4) === 'PNG'
    ? { width: file.readUInt32BE(16), height: file.readUInt32BE(20) }
    : null;

function sizeOfWebP(file: Buffer): Size {
  if (file.length < 30 || textAt(file, 8, 12) !== 'WEBP') return null;
  switch (textAt(file, 12, 16)) {
    case 'VP8X':
      return { width: file.readUIntLE(24, 3) + 1, height: file.readUIntLE(27, 3) + 1 };
    case 'VP8L': {
      const bits = file.readUInt32LE(21);
      return { width: (bits & 0x3fff) + 1, height: ((bits >> 14) & 0x3fff) + 1 };
    }
    default:
      return { width: file.readUInt16LE(26) & 0x3fff, height: file.readUInt16LE(28) & 0x3fff };
  }
}

/** The segment that holds the size comes after others, such as the camera's notes. */
function sizeOfJpeg(file: Buffer): Size {
  if (file.length < 4 || file.readUInt16BE(0) !== 0xffd8) return null;
  for (let start = 2; start + 9 <= file.length; start += 2 + file.readUInt16BE(start + 2)) {
    const marker = file.readUInt16BE(start);
    const holdsSize =
      marker >= 0xffc0 && marker <= 0xffcf && ![0xffc4, 0xffc8, 0xffcc].includes(marker);
    if (holdsSize)
      return { width: file.readUInt16BE(start + 7), height: file.readUInt16BE(start + 5) };
  }
  return null;
}
