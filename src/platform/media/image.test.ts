import { expect, test, vi } from 'vitest';
import { fileSystem } from '@/platform/storage/file-system';
import { imageSize, saveJpeg } from './image';

const PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAIAAAASFvFNAAAAEElEQVR42mP438AAQQxwFgBf0gj7ZoGl2gAAAABJRU5ErkJggg==';
const JPEG =
  '/9j/4AAQSkZJRgABAQAAAQABAAD/2wBDAFA3PEY8MlBGQUZaVVBfeMiCeG5uePWvuZHI////////////////////////////////////////////////////2wBDAVVaWnhpeOuCguv/////////////////////////////////////////////////////////////////////////wAARCAACAAMDASIAAhEBAxEB/8QAFQABAQAAAAAAAAAAAAAAAAAAAAP/xAAUEAEAAAAAAAAAAAAAAAAAAAAA/8QAFQEBAQAAAAAAAAAAAAAAAAAAAwT/xAAUEQEAAAAAAAAAAAAAAAAAAAAA/9oADAMBAAIRAxEAPwCQA1j/2Q==';
const WEBP = 'UklGRjQAAABXRUJQVlA4ICgAAACQAQCdASoDAAIAB0CWJaACdLoAA5gA/uUK+Cepco/+N48CvJdjoAAA';
const LOSSLESS_WEBP = 'UklGRhwAAABXRUJQVlA4TA8AAAAvAkAAAAcQ/Y/+ByKi/wEA';

function newFile(base64: string): string {
  const file = `${fileSystem.cacheFolder}${crypto.randomUUID()}`;
  fileSystem.write(
    file,
    Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0)),
  );
  return file;
}

test.each([
  ['PNG', PNG],
  ['JPEG', JPEG],
  ['WebP', WEBP],
  ['lossless WebP', LOSSLESS_WEBP],
])('tells the size of a %s picture', async (_, picture) => {
  expect(await imageSize(newFile(picture))).toEqual({ width: 3, height: 2 });
});

test('fails for what is no picture', async () => {
  await expect(imageSize(newFile(btoa('no picture, just some text')))).rejects.toThrow();
  await expect(imageSize(newFile(''))).rejects.toThrow();
  await expect(imageSize(`${fileSystem.cacheFolder}none`)).rejects.toThrow();
});

test('draws a picture anew, into a file of its own', async () => {
  const file = newFile(JPEG);
  const drawn = await saveJpeg(file, { quality: 0.8 });
  expect(drawn).not.toBe(file);
  expect(drawn).toContain(fileSystem.cacheFolder);
  expect(await imageSize(drawn)).toEqual({ width: 3, height: 2 });
});

test.runIf('document' in globalThis)('with one side given, the other follows', async () => {
  const drawn = await saveJpeg(newFile(PNG), { quality: 0.8, width: 30 });
  expect(await imageSize(drawn)).toEqual({ width: 30, height: 20 });
  expect(fileSystem.read(drawn).slice(0, 2)).toEqual(Uint8Array.of(0xff, 0xd8));
});

test.runIf('document' in globalThis)(
  'a browser that hides drawings sends no false picture',
  async () => {
    const stripes = vi.spyOn(OffscreenCanvasRenderingContext2D.prototype, 'getImageData');
    stripes.mockImplementation(
      (_x, _y, width, height) =>
        new ImageData(new Uint8ClampedArray(4 * width * height).fill(99), width, height),
    );
    await expect(saveJpeg(newFile(PNG), { quality: 0.8 })).rejects.toThrow('ERR_CANVAS_UNREADABLE');
    stripes.mockRestore();
  },
);
