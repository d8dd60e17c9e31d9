import { isHarmlessPicture } from '@/lib/picture-size';

interface MediaMeasures {
  width: number;
  height: number;
  /** In seconds. 0 for a picture. */
  duration: number;
}

const UNKNOWN: MediaMeasures = { width: 0, height: 0, duration: 0 };

/**
 * All values are 0 if the browser can't decode the file. The same for pictures that the browser can
 * draw but that chats never show, such as vector graphics.
 */
export async function measureMedia(file: File): Promise<MediaMeasures> {
  const source = URL.createObjectURL(file);
  try {
    if (file.type.startsWith('video/')) return await measureVideo(source);
    const isShown = isHarmlessPicture(new Uint8Array(await file.arrayBuffer()));
    return isShown ? await measureImage(source) : UNKNOWN;
  } catch {
    return UNKNOWN;
  } finally {
    URL.revokeObjectURL(source);
  }
}

async function measureImage(source: string): Promise<MediaMeasures> {
  const image = new Image();
  image.src = source;
  await image.decode();
  return { width: image.naturalWidth, height: image.naturalHeight, duration: 0 };
}

async function measureVideo(source: string): Promise<MediaMeasures> {
  const video = document.createElement('video');
  await new Promise((resolve, reject) => {
    video.onloadedmetadata = resolve;
    video.onerror = reject;
    video.preload = 'metadata';
    video.src = source;
  });
  const { videoWidth: width, videoHeight: height, duration } = video;
  return { width, height, duration: Number.isFinite(duration) ? duration : 0 };
}
