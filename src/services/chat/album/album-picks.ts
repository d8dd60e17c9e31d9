import { logFailure } from '@/lib/errors';
import { saveJpeg } from '@/platform/media/image';
import type { MediaAsset } from '@/platform/media/media-library';
import { mapConcurrent } from '@/services/media/sending/map-concurrent';
import type { AlbumItem } from '@/services/media/sending/media-outgoing-types';

type ResolveLocalUri = (asset: MediaAsset) => Promise<string | null>;

/** The format of iPhone pictures, which most browsers and older phones can't show. */
const HEIC = /\.hei[cf]$/i;
const JPEG_QUALITY = 0.9;
/**
 * How many pictures are converted at the same time. Memory holds several whole copies of each, so
 * converting all nine that a message can have at once would crash the app on some iPhones.
 */
const DRAWN_AT_ONCE = 2;

const isReadable = (uri: string) => /^(file|content):\/\//.test(uri);

/** The address at which an item of the phone's library can be read. */
export const resolveAlbumAssetUri = async (
  asset: MediaAsset,
  resolveLocalUri: ResolveLocalUri,
): Promise<string> =>
  isReadable(asset.uri) ? asset.uri : ((await resolveLocalUri(asset)) ?? asset.uri);

/** The files to send for the picked items, in the same order. */
export const resolveAlbumPicks = (
  picked: readonly MediaAsset[],
  resolveLocalUri: ResolveLocalUri,
): Promise<AlbumItem[]> =>
  mapConcurrent(picked, DRAWN_AT_ONCE, async (asset) => {
    const { id, width: w, height: h, duration } = asset;
    const uri = await resolveAlbumAssetUri(asset, resolveLocalUri).catch(
      logFailure('[album] 解析本地媒体路径失败:', { id }),
    );
    const item = { uri: uri ?? asset.uri, w, h };
    return asset.mediaType === 'video'
      ? { ...item, mime: 'video/mp4', durationMs: Math.round((duration || 0) * 1000) }
      : { ...item, uri: await forEverybody(item.uri), mime: 'image/jpeg' };
  });

async function forEverybody(picture: string): Promise<string> {
  if (!HEIC.test(picture)) return picture;
  const drawn = saveJpeg(picture, { quality: JPEG_QUALITY });
  return (await drawn.catch(logFailure('[album] 转换 HEIC 失败,按原样发送:'))) ?? picture;
}
