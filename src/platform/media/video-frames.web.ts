import { CodedError } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system.web';
import { refuseFalsePixels } from './image.web';
import { playableAddress } from './playable-address.web';
import type * as Phones from './video-frames';

export const saveFirstFrame: typeof Phones.saveFirstFrame = async (
  uri,
  { maxSide, quality, timeoutMs },
) => {
  const { address, forget } = playableAddress(uri);
  const video = document.createElement('video');
  try {
    await load(video, address, timeoutMs);
    const { videoWidth: width, videoHeight: height } = video;
    const scale = Math.min(1, maxSide / Math.max(width, height));
    const canvas = new OffscreenCanvas(Math.round(width * scale), Math.round(height * scale));
    const drawing = canvas.getContext('2d');
    // A file that holds only sound has no width and height.
    if (!drawing || !width || !height) throw new CodedError('VIDEO_COVER_UNAVAILABLE');
    refuseFalsePixels(drawing);
    drawing.drawImage(video, 0, 0, canvas.width, canvas.height);
    const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality });

    // Phones use this folder too, so the same cleanup of temporary files works in browsers.
    const folder = `${fileSystem.cacheFolder}ImageManipulator/`;
    fileSystem.makeFolder(folder);
    const file = `${folder}${crypto.randomUUID()}.jpg`;
    fileSystem.write(file, new Uint8Array(await jpeg.arrayBuffer()));
    return file;
  } finally {
    video.removeAttribute('src');
    video.load();
    forget();
  }
};

function load(video: HTMLVideoElement, source: string, timeoutMs: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new CodedError('VIDEO_COVER_LOAD_TIMEOUT')), timeoutMs);
    video.onloadeddata = () => {
      clearTimeout(timer);
      resolve();
    };
    video.onerror = () => {
      clearTimeout(timer);
      reject(new CodedError('VIDEO_COVER_LOAD_FAILED'));
    };
    Object.assign(video, { muted: true, playsInline: true, preload: 'auto', src: source });
    // Without this call, browsers on iPhones don't load the video's first frame.
    video.load();
  });
}
