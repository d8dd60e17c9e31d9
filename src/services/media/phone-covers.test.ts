import { expect, test, vi } from 'vitest';

vi.mock('react-native', () => ({ Platform: { OS: 'android' } }));

vi.mock('expo-file-system', () => ({
  File: class {
    contentUri = 'content://app/0';
  },
}));

/** Opens files like the package's native code on Android. */
vi.mock('expo-video', () => ({
  createVideoPlayer: (uri: string) => ({
    status: isEncoded(uri) ? 'readyToPlay' : 'error',
    addListener() {},
    release() {},
    async generateThumbnailsAsync() {
      if (/%[\dA-F]{2}|:/.test(uri.replace(/^(file|content):\/\//, '')))
        throw new Error('no such file');
      return [{ release() {} }];
    },
  }),
}));

/**
 * Whether the video player can open this address. The player decodes it, which fails if a "%" in it
 * isn't encoded.
 */
function isEncoded(uri: string): boolean {
  try {
    return !!decodeURIComponent(uri);
  } catch {
    return false;
  }
}

const image = { saveAsync: async () => ({ uri: 'cover.jpg' }), release() {} };
vi.mock('expo-image-manipulator', () => ({
  ImageManipulator: { manipulate: () => ({ renderAsync: async () => image, release() {} }) },
  SaveFormat: {},
}));

test.each([
  ['is being sent', 'file:///data/user/0/app/files/pending-video/did%3Azq%3A1/2.mp4'],
  ['was received', 'file:///data/user/0/app/cache/received-video-v1/1/2.mp4'],
  ['lies in the library', 'file:///storage/emulated/0/My%20Films/100%25.mp4'],
])('an Android phone finds the first picture of a video that %s', async (_, uri) => {
  // Imports the phones' version of the file by its full name, because tests in Node would otherwise
  // get the version for Node.
  const { saveFirstFrame } = await import('@/platform/media/video-frames.ts');
  const options = { maxSide: 400, quality: 0.75, timeoutMs: 1000 };
  expect(await saveFirstFrame(uri, options)).toBe('cover.jpg');
});
