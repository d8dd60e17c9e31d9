import { expect, test, vi } from 'vitest';

const Platform = vi.hoisted(() => ({ OS: 'android' }));
vi.mock('react-native', () => ({ Platform }));

vi.mock('expo-file-system', () => ({
  File: class {
    contentUri = 'content://app/0';
  },
}));

/**
 * Opens files like the package's native code on Android. On an iPhone, the picture of each video
 * begins after 20 ms.
 */
vi.mock('expo-video', () => ({
  createVideoPlayer: (uri: string) => ({
    status: isEncoded(uri) ? 'readyToPlay' : 'error',
    addListener() {},
    release() {},
    async generateThumbnailsAsync(seconds: number) {
      if (Platform.OS === 'ios' && seconds < 0.02) throw new Error('Cannot Open');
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
  ['android', 'is being sent', 'file:///data/user/0/app/files/pending-video/did%3Azq%3A1/2.mp4'],
  ['android', 'was received', 'file:///data/user/0/app/cache/received-video-v1/1/2.mp4'],
  ['android', 'lies in the library', 'file:///storage/emulated/0/My%20Films/100%25.mp4'],
  ['ios', 'begins with sound', 'file:///var/mobile/Media/DCIM/100APPLE/IMG_1.MP4'],
])('on %s, the first picture of a video that %s is found', async (system, _, uri) => {
  Platform.OS = system;
  // Imports the phones' version of the file by its full name, because tests in Node would otherwise
  // get the version for Node.
  const { saveFirstFrame } = await import('@/platform/media/video-frames.ts');
  const options = { maxSide: 400, quality: 0.75, timeoutMs: 1000 };
  expect(await saveFirstFrame(uri, options)).toBe('cover.jpg');
});
