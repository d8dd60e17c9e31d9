import { expect, test } from 'vitest';
import { imageSize } from '@/platform/media/image';
import { fileSystem } from '@/platform/storage/file-system';
import { imagePreviewBytes } from './image-preview';

/**
 * Data such as cameras add to a photo: how the phone was held, and where the photo was taken. The
 * location is in the field for the camera's maker.
 */
function cameraNotes(): Uint8Array {
  const text = new TextEncoder().encode('GPS 52.5N 13.4E');
  const tiff = [
    ...[0x4d, 0x4d, 0, 42, 0, 0, 0, 8, 0, 2],
    // Orientation 6: the picture must be turned clockwise.
    ...[0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0],
    // The Exif field for the camera's maker. Its text begins at byte 38.
    ...[0x01, 0x0f, 0, 2, 0, 0, 0, text.length, 0, 0, 0, 38],
    ...[0, 0, 0, 0, ...text],
  ];
  const content = [0x45, 0x78, 0x69, 0x66, 0, 0, ...tiff];
  return Uint8Array.of(0xff, 0xe1, 0, content.length + 2, ...content);
}

async function photo(width: number, height: number): Promise<string> {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext('2d')?.fillRect(0, 0, width / 2, height);
  const jpeg = new Uint8Array(
    await (await canvas.convertToBlob({ type: 'image/jpeg' })).arrayBuffer(),
  );
  const uri = `${fileSystem.cacheFolder}${crypto.randomUUID()}.jpg`;
  const bytes = [...jpeg.slice(0, 2), ...cameraNotes(), ...jpeg.slice(2)];
  fileSystem.write(uri, Uint8Array.from(bytes));
  return uri;
}

/** The folder in which `saveJpeg` stores the smaller picture. */
const DRAWN = `${fileSystem.cacheFolder}ImageManipulator/`;
fileSystem.makeFolder(DRAWN);

test.each([
  ['a wide photo of a turned phone', [2000, 1000], [1000, 2000], [100, 200]],
  ['a high one', [1000, 2000], [2000, 1000], [200, 100]],
  ['a small one', [50, 100], [100, 50], [100, 50]],
  ['one of unknown size', [1000, 2000], [], [200, 100]],
])('the thumbnail of %s stands upright and tells nothing', async (_name, stored, shown, small) => {
  const [width = 0, height = 0] = stored;
  const uri = await photo(width, height);
  expect(await imageSize(uri)).toEqual({ width: height, height: width });
  const bytes = await imagePreviewBytes(uri, shown[0], shown[1]);
  expect(fileSystem.list(DRAWN)).toEqual([]);
  expect(new TextDecoder('latin1').decode(bytes)).not.toMatch(/Exif|GPS/);

  fileSystem.write(uri, bytes);
  expect(await imageSize(uri)).toEqual({ width: small[0], height: small[1] });
});
