import { expect, test, vi } from 'vitest';

const system = vi.hoisted(() => ({ OS: 'android', Version: 34 }));
vi.mock('react-native', () => ({ Platform: system }));

/** Answers like the package's older native code, on Android and on iPhones. */
vi.mock('expo-media-library/legacy', () => ({
  getAssetsAsync: async () => ({
    assets: [{ id: '7', uri: 'file:///storage/emulated/0/My Pictures/50% #1.jpg' }],
  }),
  async getAssetInfoAsync(id: string) {
    if (system.OS === 'ios') return { localUri: `file:///DCIM/${id}.MOV#as-cut` };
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
    getUri = async () => `file:///DCIM/${this.address.slice(5)}.HEIC`;
  },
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
  expect(await mediaFileUri('photo/L0/001')).toBe('file:///DCIM/photo/L0/001.HEIC');
  expect(await mediaFileUri('film/L0/001')).toBe('file:///DCIM/film/L0/001.MOV#as-cut');
});
