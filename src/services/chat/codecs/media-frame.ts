import { cutText } from '@/lib/cut-text';
import { receivedText } from '@/lib/received-values';
import { framePrefix, isFilledText } from './frame';
import { hasChunks, type MediaItem, sameSource, validItem } from './media-items';
import { ALBUM_MAX, CAPTION_MAX_LEN } from './media-limits';

const MEDIA = framePrefix('media:');

const MEDIA_TYPES = ['image', 'video', 'voice', 'file'] as const;

type MediaType = (typeof MEDIA_TYPES)[number];

/**
 * The part of a message that describes its media. An album has two or more `items`, and the other
 * fields then repeat the first of them.
 */
export interface MediaFrame extends MediaItem {
  mediaType: MediaType;
  name?: string;
  caption?: string;
  items?: MediaItem[];
}

export const isMediaPayload = (body: string): boolean => body.startsWith(MEDIA);

export const frameMedia = (frame: MediaFrame): string => MEDIA + JSON.stringify(frame);

export function frameAlbum(
  mediaType: MediaType,
  items: readonly MediaItem[],
  caption?: string,
): string {
  const [first] = items;
  if (!first) throw new RangeError('frameAlbum: items 为空');
  const { ref, videoChunks, fileChunks, mime, w, h, durationMs, thumbnail } = first;
  const album = {
    ...{ ref, videoChunks, fileChunks, mediaType, mime, w, h, durationMs, thumbnail },
    items: items.length > 1 ? [...items] : undefined,
    caption: caption || undefined,
  };
  return frameMedia(album);
}

/** Returns null if the message describes no media, or media that can't be shown. */
export function parseMedia(body: string): MediaFrame | null {
  if (!isMediaPayload(body)) return null;
  try {
    return readFrame(JSON.parse(body.slice(MEDIA.length)));
  } catch (error) {
    const errorType = error instanceof Error ? error.name : typeof error;
    console.warn('[media-frame] parse_failed', { code: 'ERR_MEDIA_FRAME', errorType });
    return null;
  }
}

/** Whether all items are uploaded, so that the frame may be sent. */
export function mediaFrameReady(frame: MediaFrame): boolean {
  if (!validItem(frame) || !chunksFit(frame, frame.mediaType)) return false;
  const items = mediaFrameItems(frame);
  return items.every((item) => isComplete(item, frame.mediaType)) && repeatsFirst(frame, items);
}

export function mediaFrameItems(frame: MediaFrame): MediaItem[] {
  if (frame.items?.length) return frame.items;
  const { ref, videoChunks, fileChunks, mime, w, h, durationMs, thumbnail } = frame;
  return [{ ref, videoChunks, fileChunks, mime, w, h, durationMs, thumbnail }];
}

function readFrame(frame: unknown): MediaFrame | null {
  if (!validItem(frame)) return null;
  const media = frame as MediaFrame;
  if (!chunksFit(media, media.mediaType)) return null;
  if (media.items !== undefined && !readItems(media, media.items)) return null;
  // Screens look up icons and labels by the media type, so an unknown one must not get through.
  if (!MEDIA_TYPES.includes(media.mediaType)) media.mediaType = 'file';
  if (typeof media.caption !== 'string') delete media.caption;
  // Captions are shown in full, and each emoji is drawn as a picture: a huge caption would freeze
  // the chat.
  else media.caption = cutText(media.caption, CAPTION_MAX_LEN);
  const name = receivedText(media.name);
  if (name) media.name = name;
  else delete media.name;
  return media;
}

/**
 * Drops invalid and surplus items from an album. Returns false if the album can't be shown at all,
 * for example because an item that was uploaded in chunks is invalid.
 */
function readItems(frame: MediaFrame, value: unknown): boolean {
  const entries: unknown[] = Array.isArray(value) ? value : [];
  const items = entries.filter(validItem).slice(0, ALBUM_MAX);
  if (entries.some((entry) => hasChunks(entry) && !validItem(entry))) return false;
  if (!items.every((item) => filesFit(item, frame.mediaType))) return false;
  if (!repeatsFirst(frame, entries)) return false;

  if (items.length < entries.length || !Array.isArray(value)) {
    console.warn(`[media-frame] 相册里有坏帧被丢弃:${entries.length - items.length} 张`);
  }
  if (items.length > 1) frame.items = items;
  else delete frame.items;
  return true;
}

const filesFit = (item: MediaItem, mediaType: MediaType): boolean =>
  item.fileChunks === undefined || mediaType === 'file';

const chunksFit = (item: MediaItem, mediaType: MediaType): boolean =>
  filesFit(item, mediaType) && (item.videoChunks === undefined || mediaType === 'video');

/**
 * Some screens open the file in the album's own fields, others that of its first item. Returns
 * false if a file of the album was uploaded in chunks and the two aren't the same.
 */
function repeatsFirst(frame: MediaFrame, items: readonly unknown[]): boolean {
  if (![frame, ...items].some(hasChunks)) return true;
  const [first] = items;
  return validItem(first) && sameSource(first, frame);
}

function isComplete(item: MediaItem, mediaType: MediaType): boolean {
  if (!validItem(item) || !filesFit(item, mediaType)) return false;
  const { ref } = item;
  return !ref || ([ref.sha256, ref.ck, ref.nonce].every(isFilledText) && isByteCount(ref.size));
}

const isByteCount = (size: number): boolean => Number.isSafeInteger(size) && size >= 0;
