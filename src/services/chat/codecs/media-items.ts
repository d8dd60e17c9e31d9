import { CodedError } from '@/lib/errors';
import {
  FILE_TRANSFER_MAX_BYTES,
  MEDIA_CHUNK_BYTES,
  VIDEO_CHUNK_BYTES,
  VIDEO_MAX_BYTES,
} from './media-limits';

const MANIFEST_VERSION = 2;
const VIDEO_MAX_REFS = 128;
const FILE_MAX_REFS = Math.ceil(FILE_TRANSFER_MAX_BYTES / MEDIA_CHUNK_BYTES);
export const THUMBNAIL_MAX_BYTES = 1024 * 1024;
/**
 * Longer durations are ignored. Hardly any file within the size limits plays longer than a day,
 * whatever the sender claims.
 */
const LONGEST_MS = 24 * 3_600_000;

/** The location of an encrypted object, and its key and nonce in base64. */
export interface FrameMediaRef {
  ck: string;
  nonce: string;
  /** The hash of the encrypted file or chunk, in hex. */
  sha256: string;
  /** The size before encryption, in bytes. */
  size: number;
}

/** A file that is split into chunks of `chunkSize` bytes. The last chunk may be shorter. */
export interface ChunkManifest {
  version: typeof MANIFEST_VERSION;
  size: number;
  chunkSize: number;
  refs: FrameMediaRef[];
}

/**
 * One picture, video, voice clip or file. Exactly one of the first three fields is set: `ref` if
 * the content isn't split into chunks.
 */
export interface MediaItem {
  ref?: FrameMediaRef;
  videoChunks?: ChunkManifest;
  fileChunks?: ChunkManifest;
  mime: string;
  w?: number;
  h?: number;
  durationMs?: number;
  thumbnail?: FrameMediaRef;
}

type MediaItemSource =
  | { kind: 'single'; ref: FrameMediaRef }
  | { kind: 'video-chunks' | 'file-chunks'; chunks: ChunkManifest };

export function mediaItemSource({ ref, videoChunks, fileChunks }: MediaItem): MediaItemSource {
  if (sourceCount({ ref, videoChunks, fileChunks }) === 1) {
    if (ref) return { kind: 'single', ref };
    if (videoChunks) return { kind: 'video-chunks', chunks: videoChunks };
    if (fileChunks) return { kind: 'file-chunks', chunks: fileChunks };
  }
  throw new CodedError('MEDIA_EXPECTED_ONE_SOURCE');
}

export function mediaItemSize(item: MediaItem): number {
  const source = mediaItemSource(item);
  return source.kind === 'single' ? source.ref.size : source.chunks.size;
}

export function mediaItemRefs(item: MediaItem): FrameMediaRef[] {
  const source = mediaItemSource(item);
  return source.kind === 'single' ? [source.ref] : source.chunks.refs;
}

/**
 * Identifies the uploaded content of an item. A forwarded copy has the same key, but a file that is
 * uploaded again has a new one. With many chunks, the key is too long for a file name.
 */
export function mediaItemKey(item: MediaItem): string {
  const digests = mediaItemRefs(item).map(({ sha256 }) => sha256);
  return (item.fileChunks ? 'file:' : '') + digests.join(':');
}

export function singleMediaRef(item: MediaItem): FrameMediaRef {
  const source = mediaItemSource(item);
  if (source.kind !== 'single') throw new CodedError('MEDIA_EXPECTED_SINGLE_OBJECT');
  return source.ref;
}

/** Whether all parts of the item are uploaded. */
export function mediaItemReady(item: MediaItem): boolean {
  return validItem(item) && item.ref?.sha256 !== '';
}

export const validVideoChunks = (manifest: unknown): manifest is ChunkManifest =>
  validManifest(manifest, VIDEO_MAX_BYTES, VIDEO_CHUNK_BYTES, VIDEO_MAX_REFS);

export const validFileChunks = (manifest: unknown): manifest is ChunkManifest =>
  validManifest(manifest, FILE_TRANSFER_MAX_BYTES, MEDIA_CHUNK_BYTES, FILE_MAX_REFS) &&
  manifest.chunkSize === MEDIA_CHUNK_BYTES;

/**
 * Checks an item from a message. If only its thumbnail or details are unusable, they are removed
 * and the item stays valid.
 */
export function validItem(value: unknown): value is MediaItem {
  const item = Object(value) as Record<string, unknown>;
  if (typeof item.mime !== 'string' || sourceCount(item) !== 1) return false;

  if (item.thumbnail !== undefined && !validThumbnail(item.thumbnail)) {
    delete item.thumbnail;
    console.warn('[media-frame] 忽略无效媒体预览引用');
  }
  for (const detail of ['w', 'h', 'durationMs']) {
    if (!Number.isFinite(item[detail])) delete item[detail];
  }
  if (Math.abs(Number(item.durationMs)) > LONGEST_MS) delete item.durationMs;

  if (item.fileChunks !== undefined) return validFileChunks(item.fileChunks);
  if (item.videoChunks !== undefined) {
    return item.mime.startsWith('video/') && validVideoChunks(item.videoChunks);
  }
  return hasRefTexts(item.ref);
}

export const hasChunks = (value: unknown): boolean => {
  const { videoChunks, fileChunks } = Object(value) as Partial<MediaItem>;
  return videoChunks !== undefined || fileChunks !== undefined;
};

/** Whether two valid items refer to the same uploaded content. */
export function sameSource(a: MediaItem, b: MediaItem): boolean {
  const facts = (item: MediaItem) => {
    const { kind } = mediaItemSource(item);
    const chunks = item.videoChunks ?? item.fileChunks;
    const layout = [mediaItemSize(item), chunks?.version, chunks?.chunkSize];
    const refs = mediaItemRefs(item).map(({ sha256, ck, nonce, size }) => [
      sha256,
      ck,
      nonce,
      size,
    ]);
    return JSON.stringify([kind, item.mime, layout, refs]);
  };
  return facts(a) === facts(b);
}

function sourceCount({ ref, videoChunks, fileChunks }: Record<string, unknown>): number {
  return [ref, videoChunks, fileChunks].filter((source) => source !== undefined).length;
}

function validManifest(
  value: unknown,
  maxSize: number,
  maxChunkSize: number,
  maxRefs: number,
): value is ChunkManifest {
  const { version, size, chunkSize, refs } = Object(value) as Record<string, unknown>;
  return (
    version === MANIFEST_VERSION &&
    isSize(size, maxSize) &&
    isSize(chunkSize, maxChunkSize) &&
    Array.isArray(refs) &&
    refs.length <= maxRefs &&
    refs.length === Math.ceil(size / chunkSize) &&
    refs.every((ref, index) => validChunkRef(ref, Math.min(chunkSize, size - index * chunkSize)))
  );
}

function validChunkRef(value: unknown, expectedSize: number): boolean {
  return (
    hasRefTexts(value) &&
    /^[0-9a-f]{64}$/i.test(value.sha256) &&
    /^[A-Za-z0-9+/]{43}=$/.test(value.ck) &&
    /^[A-Za-z0-9+/]{32}$/.test(value.nonce) &&
    value.size === expectedSize
  );
}

/**
 * Whether a thumbnail can be downloaded without asking the user: its reference is complete and its
 * size small.
 */
export const validThumbnail = (value: unknown): value is FrameMediaRef =>
  hasRefTexts(value) && isSize(value.size, THUMBNAIL_MAX_BYTES);

function hasRefTexts(value: unknown): value is FrameMediaRef {
  const { sha256, ck, nonce } = Object(value) as Record<string, unknown>;
  return [sha256, ck, nonce].every((text) => typeof text === 'string');
}

const isSize = (value: unknown, max: number): value is number =>
  Number.isInteger(value) && (value as number) > 0 && (value as number) <= max;
