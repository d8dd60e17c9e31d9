import { expect, test, vi } from 'vitest';
import { fileSystem } from '@/platform/storage/file-system';
import { utf8 } from '@/services/store/bytes';

const system = vi.hoisted(() => ({ OS: 'android', Version: 34, edition: 1 }));
/** The only file that an iPhone lets the app open by its address. */
const OPEN = import.meta.url;
vi.mock('react-native', () => ({ Platform: system }));

/** Answers like the package's older native code, on Android and on iPhones. */
vi.mock('expo-media-library/legacy', () => ({
  getAssetsAsync: async () => ({
    assets: [{ id: '7', uri: 'file:///storage/emulated/0/My Pictures/50% #1.jpg' }],
  }),
  async getAssetInfoAsync(id: string) {
    if (id.startsWith('hidden')) return { localUri: 'file:///DCIM/IMG_0001.MOV#as-cut' };
    if (system.OS === 'ios') return { localUri: `${OPEN}#as-cut` };
    throw new Error(
      'Cannot access ExifInterface because of missing ACCESS_MEDIA_LOCATION permission',
    );
  },
  getAssetContentUriAsync: async (id: string) => `content://media/external/images/media/${id}`,
}));

/** Answers like the package's newer native code on iPhones, which finds assets by their address. */
vi.mock('expo-media-library', () => ({
  MediaType: { IMAGE: 'image' },
  Asset: class {
    constructor(private readonly address: string) {}
    getMediaType = async () => (this.address.slice(5).startsWith('photo') ? 'image' : 'video');
    getUri = async () => `${OPEN}#picture`;
    getModificationTime = async () => system.edition;
  },
}));

vi.mock('expo-file-system/legacy', () => ({
  copyAsync: async ({ from, to }: { from: string; to: string }) =>
    fileSystem.write(to, utf8(`${from} ${system.edition}`)),
}));

test('pictures of an Android phone can be read, whatever they and their folders are called', async () => {
  // Imports the phones' version of the file by its full name, because tests would otherwise get the
  // version for Node.
  const { mediaFileUri, queryMedia } = await import('@/platform/media/media-library.ts');
  const { assets } = await queryMedia({ kinds: ['photo'], sortBy: 'creationTime', first: 1 });
  expect(assets[0]?.uri).toBe('file:///storage/emulated/0/My%20Pictures/50%25%20%231.jpg');
  expect(await mediaFileUri('7')).toBe('content://media/external/images/media/7');
});

test('of an iPhone a picture is read without its film, and a film as it was cut', async () => {
  system.OS = 'ios';
  const { mediaFileUri } = await import('@/platform/media/media-library.ts');
  expect(await mediaFileUri('photo/L0/001')).toBe(`${OPEN}#picture`);
  expect(await mediaFileUri('film/L0/001')).toBe(`${OPEN}#as-cut`);
});

test('a film that an iPhone lets nobody open by its address is copied, again once it was cut', async () => {
  system.OS = 'ios';
  const { mediaFileUri } = await import('@/platform/media/media-library.ts');
  for (const edition of [1, 2]) {
    system.edition = edition;
    const copy = (await mediaFileUri('hidden/L0/001')) ?? '';
    expect(copy).toMatch(/\.MOV$/);
    expect(fileSystem.read(copy)).toEqual(utf8(`ph://hidden/L0/001 ${edition}`));
  }
});
