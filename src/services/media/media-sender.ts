import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { CodedError, hasCode, logFailure, messageOf } from '@/lib/errors';
import { forgetPlace } from '@/lib/forget-place';
import { fileSystem } from '@/platform/storage/file-system';
import { frameMedia } from '@/services/chat/codecs/media-frame';
import type { FrameMediaRef, MediaItem } from '@/services/chat/codecs/media-items';
import {
  FILE_TRANSFER_MAX_BYTES,
  MEDIA_CHUNK_BYTES,
  VIDEO_MAX_BYTES,
} from '@/services/chat/codecs/media-limits';
import { invalidateImageCache, saveCachedImage } from './image-cache';
import { imagePreviewBytes } from './image-preview';
import { checkLocalMediaSize } from './media-size';
import { uploadSealed } from './objects/sealed-upload';
import { mediaTransfer } from './transfer/media-transfer';
import { transferCancelled } from './transfer/transfer-cancellation';
import { videoCover } from './video-covers';
import { uploadVideoChunks } from './video-transfer';

/** A file on this device, with the details that the picker or the voice recorder knew. */
export interface LocalMedia {
  uri: string;
  mime?: string | undefined;
  /** The width in pixels. 0 if it is unknown. */
  w?: number | undefined;
  h?: number | undefined;
  durationMs?: number | undefined;
}

export interface SendOptions {
  /** The id under which the log lists the upload. */
  id?: string;
  /** The identity that sends a picture. Its copies are stored in that identity's cache. */
  owner?: Did | null;
  /** Called with how much has been uploaded, from 0 to 1. */
  onProgress?: ((progress: number) => void) | undefined;
  signal?: AbortSignal | undefined;
}

interface MediaSenderPorts {
  uploadSealed: typeof uploadSealed;
  uploadMediaChunks: typeof mediaTransfer.uploadMediaChunks;
  uploadVideoChunks: typeof uploadVideoChunks;
  videoCover(uri: string): Promise<Uint8Array>;
  imagePreviewBytes: typeof imagePreviewBytes;
  saveCachedImage: typeof saveCachedImage;
}

/**
 * Encrypts and uploads files. The `prepare` functions return the text of the message, which tells
 * receivers where the file is and how to decrypt it.
 */
export function createMediaSender(ports: MediaSenderPorts) {
  async function requireSize(uri: string, maxBytes?: number): Promise<void> {
    const check = await checkLocalMediaSize(uri, maxBytes);
    if (check.ok) return;
    const isLarge = check.reason === 'too-large';
    throw new CodedError(isLarge ? 'MEDIA_TOO_LARGE' : 'MEDIA_SIZE_UNAVAILABLE');
  }

  /** Reads a picture or a voice note, which is uploaded as a single object. */
  async function readWhole(uri: string): Promise<Uint8Array> {
    await requireSize(uri);
    return fileSystem.readAsync(uri);
  }

  /**
   * Stores the sent picture in the cache, and uploads a small preview, which receivers see until
   * the picture is loaded. If that fails, the picture is sent without one.
   */
  async function sendThumbnail(
    { w, h }: LocalMedia,
    ref: FrameMediaRef,
    bytes: Uint8Array,
    { owner, signal }: SendOptions,
  ): Promise<FrameMediaRef | undefined> {
    if (!owner) return;
    const about = { sha: ref.sha256.slice(0, 12) };
    const copy = await ports
      .saveCachedImage(owner, ref, bytes)
      .catch(logFailure('[image] sent_cache_failed', about));
    if (!copy) return;
    const send = async () => {
      const preview = await ports.imagePreviewBytes(copy, w, h);
      const thumbnail = await ports.uploadSealed(preview, { signal });
      await ports
        .saveCachedImage(owner, thumbnail, preview)
        .catch(logFailure('[image] preview_failed', { ...about, stage: 'cache' }));
      return thumbnail;
    };
    const thumbnail = await send().catch(logFailure('[image] preview_failed', about));
    if (!signal?.aborted) return thumbnail;
    // The user has deleted the message, switched the identity or signed out during the upload.
    // Deleting a message also deletes the pictures that it names, but it didn't name these yet.
    for (const each of [ref, thumbnail]) if (each) invalidateImageCache(owner, each);
    throw transferCancelled();
  }

  return {
    async prepareImageFrame(picture: LocalMedia, options: SendOptions = {}): Promise<string> {
      const { onProgress, signal } = options;
      const { uri, mime, w, h } = picture;
      const bytes = await readWhole(uri);
      // The place where a picture was taken must not be sent: in a group of strangers it could
      // reveal where somebody lives.
      forgetPlace(bytes);
      const ref = await ports.uploadSealed(bytes, {
        signal,
        onProgress: onProgress && ((progress) => onProgress(Math.min(0.99, progress))),
      });
      const thumbnail = await sendThumbnail(picture, ref, bytes, options);
      onProgress?.(1);
      return frameMedia({
        ...{ ref, mediaType: 'image', mime: mime || 'image/jpeg' },
        ...sidesOf({ w, h }),
        ...(thumbnail && { thumbnail }),
      });
    },

    /** Adds the missing preview to a picture that was uploaded just before the connection broke. */
    async addPreview(
      picture: LocalMedia,
      item: MediaItem,
      options: SendOptions,
    ): Promise<MediaItem> {
      const { ref } = item;
      if (!ref || item.thumbnail) return item;
      const bytes = await readWhole(picture.uri).catch(logFailure('[image] preview_failed'));
      if (!bytes) return item;
      forgetPlace(bytes);
      const thumbnail = await sendThumbnail(picture, ref, bytes, options);
      return { ...item, ...(thumbnail && { thumbnail }) };
    },

    async prepareVideoFrame(video: LocalMedia, options: SendOptions = {}): Promise<string> {
      const { uri, mime, durationMs, w, h } = video;
      const { id, onProgress, signal } = options;
      const timed = async <T>(stage: string, work: () => Promise<T>): Promise<T> => {
        const begun = serverTimeNow();
        const about = () => ({ id, stage, ms: serverTimeNow() - begun });
        try {
          const result = await work();
          console.info('[media.video] stage_complete', about());
          return result;
        } catch (error) {
          console.warn('[media.video] prepare_failed', { ...about(), error: messageOf(error) });
          throw error;
        }
      };

      console.info('[media.video] prepare_start', { id });
      await timed('size', () => requireSize(uri, VIDEO_MAX_BYTES));
      const thumbnail = await timed('cover', async () => {
        const cover = await ports.videoCover(uri).catch(nothingIfFalse);
        return cover && ports.uploadSealed(cover, { signal });
      });
      const videoChunks = await timed('chunks', () =>
        ports.uploadVideoChunks(uri, onProgress, signal),
      );
      return frameMedia({
        ...{ videoChunks, thumbnail, mediaType: 'video', mime: mime || 'video/mp4' },
        ...(durationMs !== undefined && { durationMs }),
        ...sidesOf({ w, h }),
      });
    },

    async prepareVoiceFrame(
      { uri, mime, durationMs }: LocalMedia,
      { onProgress, signal }: SendOptions = {},
    ): Promise<string> {
      const ref = await ports.uploadSealed(await readWhole(uri), { onProgress, signal });
      return frameMedia({
        ...{ ref, mediaType: 'voice', mime: mime || 'audio/m4a' },
        ...(durationMs && { durationMs }),
      });
    },

    async prepareFileFrame(
      { uri, mime, name, caption }: LocalMedia & { name?: string; caption?: string },
      { onProgress, signal }: SendOptions = {},
    ): Promise<string> {
      const chunks = await ports.uploadMediaChunks(uri, {
        ...{ kind: 'file', maxBytes: FILE_TRANSFER_MAX_BYTES, onProgress, signal },
      });
      const [ref] = chunks.refs;
      return frameMedia({
        // Small files are sent as a single object, because former versions of the app can't read
        // chunks.
        ...(chunks.size <= MEDIA_CHUNK_BYTES ? { ref } : { fileChunks: chunks }),
        ...{ mediaType: 'file', mime: mime || 'application/octet-stream' },
        // Apple's systems split letters like "é" into two characters, which other systems may show
        // separately.
        name: name?.normalize('NFC') || '文件',
        ...(caption !== undefined && { caption }),
      });
    },
  };
}

/**
 * Some browsers can play a video but give out false pictures of it. Such a video goes without a
 * cover, and receivers see its first frame once they have loaded it.
 */
function nothingIfFalse(error: unknown): undefined {
  if (!hasCode(error, 'ERR_CANVAS_UNREADABLE')) throw error;
}

const sidesOf = ({ w, h }: Pick<LocalMedia, 'w' | 'h'>) => ({ ...(w && { w }), ...(h && { h }) });

export const mediaSender = createMediaSender({
  ...{ uploadSealed, imagePreviewBytes, saveCachedImage },
  ...{ videoCover, uploadVideoChunks },
  uploadMediaChunks: mediaTransfer.uploadMediaChunks,
});
