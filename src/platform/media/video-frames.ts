import { File } from 'expo-file-system';
import { ImageManipulator } from 'expo-image-manipulator';
import { createVideoPlayer, type VideoPlayer } from 'expo-video';
import { Platform } from 'react-native';
import { CodedError } from '@/lib/errors';
import { drawJpeg } from './drawing';

export interface VideoFrameOptions {
  /** The longest side in pixels. */
  maxSide: number;
  /** The quality of the JPEG, from 0 to 1. */
  quality: number;
  timeoutMs: number;
}

/**
 * Saves the first frame as a JPEG in the cache folder. Rejects if the file has no picture, can't be
 * decoded or takes too long to load.
 */
export async function saveFirstFrame(
  uri: string,
  { maxSide, quality, timeoutMs }: VideoFrameOptions,
): Promise<string> {
  const isInLibrary = Platform.OS === 'android' && uri.startsWith('file:///storage/');
  const player = createVideoPlayer(isInLibrary ? decodeURIComponent(uri) : addressFor(uri));
  try {
    // For a video of the photo library, the player decodes the path a second time, so it never
    // becomes ready if the file's name contains a "%". It can make the picture without being ready.
    if (!isInLibrary) await whenReady(player, timeoutMs);
    const sides = { maxWidth: maxSide, maxHeight: maxSide };
    const frameAt = (seconds: number) => player.generateThumbnailsAsync(seconds, sides);
    // An iPhone finds no frame at 0 if the sound begins a little earlier than the picture, as in
    // many videos from other apps.
    const [frame] = await frameAt(0).catch(Platform.OS === 'ios' ? () => frameAt(1) : undefined);
    if (!frame) throw new CodedError('VIDEO_COVER_UNAVAILABLE');
    try {
      return await drawJpeg(ImageManipulator.manipulate(frame), quality);
    } finally {
      frame.release();
    }
  } finally {
    player.release();
  }
}

/**
 * To make thumbnails, Android opens the text after "file://" undecoded, so it finds no file with
 * "did%3Azq" in its path. It doesn't accept a colon either. So the app's own files use their
 * "content://" address. Videos of the phone's photo library don't need that, because their paths
 * have no colons.
 */
const addressFor = (uri: string): string =>
  Platform.OS === 'android' && uri.includes('%') ? new File(uri).contentUri : uri;

function whenReady(player: VideoPlayer, timeoutMs: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new CodedError('VIDEO_COVER_LOAD_TIMEOUT')), timeoutMs);
    const settle = (status: VideoPlayer['status']) => {
      if (status !== 'readyToPlay' && status !== 'error') return;
      clearTimeout(timer);
      if (status === 'error') reject(new CodedError('VIDEO_COVER_LOAD_FAILED'));
      else resolve();
    };
    player.addListener('statusChange', ({ status }) => settle(status));
    settle(player.status);
  });
}
