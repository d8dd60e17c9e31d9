import { expect, test, vi } from 'vitest';

vi.mock('react-native', () => ({ Platform: { OS: 'android', Version: 34 } }));

/** As the package's native half for Android answers. */
vi.mock('expo-media-library/legacy', () => ({
  getAssetsAsync: async () => ({
    assets: [{ id: '7', uri: 'file:///storage/emulated/0/WhatsApp Images/50% #1.jpg' }],
  }),
  async getAssetInfoAsync() {
    throw new Error(
      'Cannot access ExifInterface because of missing ACCESS_MEDIA_LOCATION permission',
    );
  },
  getAssetContentUriAsync: async (id: string) => `content://media/external/images/media/${id}`,
}));

test('pictures of an Android phone can be read, whatever they and their folders are called', async () => {
  // The phones' own file, which Node has another for.
  const { mediaFileUri, queryMedia } = await import('@/platform/media/media-library.ts');
  const { assets } = await queryMedia({ kinds: ['photo'], sortBy: 'creationTime', first: 1 });
  expect(assets[0]?.uri).toBe('file:///storage/emulated/0/WhatsApp%20Images/50%25%20%231.jpg');
  expect(await mediaFileUri('7')).toBe('content://media/external/images/media/7');
});
