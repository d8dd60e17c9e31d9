import { expect, test, vi } from 'vitest';
import { drawJpeg } from '@/platform/media/drawing';
import { fileSystem } from '@/platform/storage/file-system';

const disk = vi.hoisted(() => ({
  files: new Map<string, Uint8Array>(),
  space: 0,
  /** Writes only as much as fits, like Android, and reports no error. */
  write: (uri: string, bytes: Uint8Array) => void disk.files.set(uri, bytes.slice(0, disk.space)),
}));

vi.mock('expo-file-system', () => {
  class Entry {
    constructor(readonly uri: string) {}
  }
  class File extends Entry {
    get exists() {
      return disk.files.has(this.uri);
    }
    get size() {
      return disk.files.get(this.uri)?.length;
    }
    bytesSync = () => disk.files.get(this.uri);
    write = (bytes: Uint8Array) => disk.write(this.uri, bytes);
    delete = () => disk.files.delete(this.uri);
  }
  class Directory extends Entry {
    exists = this.uri === 'file:///cache/';
    info(): never {
      throw new Error('All files below the folder would be counted');
    }
  }
  const folder = { uri: 'file:///cache/' };
  // Android also counts the space that only the system may use.
  const Paths = { cache: folder, document: folder, availableDiskSpace: 128e6 };
  return { File, Directory, Paths };
});

// Uses the phones' version of the file by its full name, because tests would otherwise get the
// version for Node.
vi.mock('@/platform/storage/file-system', () => import('@/platform/storage/file-system.ts'));

const JPEG = Uint8Array.of(0xff, 0xd8, 1, 2, 0xff, 0xd9);
const FILE = 'file:///cache/1.jpg';

const image = {
  async saveAsync() {
    disk.write(FILE, JPEG);
    return { uri: FILE };
  },
  release() {},
};
vi.mock('expo-image-manipulator', () => ({ SaveFormat: {} }));
const drawing = { renderAsync: async () => image, release() {} } as never;

test.each([
  ['written', async () => fileSystem.write(FILE, JPEG)],
  ['drawn', () => drawJpeg(drawing, 1)],
])('a picture that is %s is whole, or a full Android phone says so', async (_, save) => {
  disk.space = JPEG.length;
  await save();
  expect(fileSystem.read(FILE)).toEqual(JPEG);
  disk.space -= 1;
  await expect(save()).rejects.toMatchObject({ code: 'ENOSPC' });
  expect(fileSystem.info(FILE)).toBeNull();
});

test('to look for a folder, a phone reads none of its files', () => {
  expect(fileSystem.info('file:///cache/')).toMatchObject({ isDirectory: true, size: 0 });
});
