import { CodedError } from '@/lib/errors';
import {
  frameAlbum,
  type MediaFrame,
  mediaFrameItems,
  parseMedia,
} from '@/services/chat/codecs/media-frame';
import type { MediaItem } from '@/services/chat/codecs/media-items';
import {
  ALBUM_UPLOAD_CONCURRENCY,
  FILE_MAX_BYTES,
  VIDEO_MAX_BYTES,
} from '@/services/chat/codecs/media-limits';
import { type MediaOwner, resolveLocalVideo, retainLocalVideo } from '@/services/media/local-video';
import { removeChosenCopy } from '@/services/media/media-folders';
import type { mediaSender, SendOptions } from '@/services/media/media-sender';
import { partitionMediaBySize } from '@/services/media/media-size';
import { retainPendingSources } from '@/services/media/pending-sources';
import { mapConcurrent } from './map-concurrent';
import type { AlbumItem } from './media-outgoing-types';
import { copyWhileCurrent, keepPictures, type Prepare, placeholderRef } from './prepared-media';

/** Prepares a message with one or several pictures and videos, and perhaps a caption. */
export const prepareAlbum =
  (picked: readonly AlbumItem[], caption?: string): Prepare =>
  async (send) => {
    const items = picked.map(withDuration);
    const { rejected } = await partitionMediaBySize(
      items,
      ({ uri }) => resolveLocalVideo(uri),
      undefined,
      (item) => (isVideo(item) ? VIDEO_MAX_BYTES : FILE_MAX_BYTES),
    );
    const [refused] = rejected;
    if (refused) {
      const { reason, maxBytes } = refused;
      console.warn('[chat] 相册发送前大小校验失败:', { reason, itemCount: items.length });
      return { ok: false, reason, maxBytes };
    }

    const picks = items.map(({ uri }) => uri);
    // All items are copied before the message appears. If the app ends a moment later, the message
    // can still be sent. With a video, the chat also plays the copy.
    const copies = items.some(isVideo)
      ? await copyWhileCurrent(send, picks, () => copyAll(send.owner ?? 'local', send.id, picks))
      : undefined;
    if (copies) picks.forEach(removeChosenCopy);
    const kept = copies ?? (await keepPictures(send, picks));
    const uris = copies ?? picks;
    const kind: MediaFrame['mediaType'] = items[0] && isVideo(items[0]) ? 'video' : 'image';
    const shown = items.map(
      ({ mime, w, h, durationMs, uploaded }): MediaItem =>
        uploaded ?? {
          ...{ ref: placeholderRef(), mime, durationMs },
          ...{ w: w || undefined, h: h || undefined },
        },
    );

    return {
      text: frameAlbum(kind, shown, caption),
      files: {
        mediaUri: uris[0],
        ...(uris.length > 1 && { mediaUris: uris }),
        ...(kept && { pendingMediaUris: kept }),
      },
      async upload(sender, options) {
        const local = items.map((item, index) => ({
          ...{ ...item, uri: resolveLocalVideo(uris[index] ?? '') },
        }));
        // Saves each uploaded item in the message. If the connection breaks, the next attempt
        // uploads only the missing ones.
        const keep = async (item: MediaItem, index: number) => {
          shown[index] = item;
          send.change({ text: frameAlbum(kind, shown, caption) });
          await send.save();
        };
        return frameAlbum(kind, await uploadAll(sender, local, options, keep), caption);
      },
    };
  };

async function copyAll(owner: MediaOwner, id: string, uris: readonly string[]): Promise<string[]> {
  const [uri = ''] = uris;
  if (uris.length === 1) return [await retainLocalVideo(owner, id, uri)];
  return retainPendingSources(owner, id, uris);
}

function uploadAll(
  sender: typeof mediaSender,
  items: readonly AlbumItem[],
  options: SendOptions,
  keep: (item: MediaItem, index: number) => Promise<void>,
): Promise<MediaItem[]> {
  const progress: number[] = items.map(({ uploaded }) => (uploaded ? 1 : 0));
  return mapConcurrent(items, ALBUM_UPLOAD_CONCURRENCY, async (item, index) => {
    if (item.uploaded) {
      return isVideo(item) ? item.uploaded : sender.addPreview(item, item.uploaded, options);
    }
    const prepare = isVideo(item) ? sender.prepareVideoFrame : sender.prepareImageFrame;
    const text = await prepare(item, {
      ...options,
      onProgress(done) {
        progress[index] = done;
        options.onProgress?.(progress.reduce((sum, each) => sum + each, 0) / items.length);
      },
    });
    const frame = parseMedia(text);
    const [sent] = frame ? mediaFrameItems(frame) : [];
    if (!sent) {
      throw new CodedError('MEDIA_UPLOAD_INCOMPLETE', `第 ${index + 1} 张的帧解析不出来`);
    }
    if (items.length > 1) await keep(sent, index);
    return sent;
  });
}

const isVideo = ({ durationMs }: AlbumItem): boolean => durationMs !== undefined;

/** Gives videos without a duration one of 0, because `isVideo` recognises videos by it. */
const withDuration = ({ durationMs, ...item }: AlbumItem): AlbumItem =>
  item.mime.startsWith('video/') || durationMs !== undefined
    ? { ...item, durationMs: durationMs ?? 0 }
    : item;
