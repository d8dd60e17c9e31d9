import { bytesToHex } from '@noble/hashes/utils.js';
import { bodyOf, canonicalDid, type Did } from '@/lib/did';
import { primitives } from '@/platform/primitives';
import {
  type ChunkManifest,
  type FrameMediaRef,
  type MediaItem,
  mediaItemRefs,
  mediaItemSize,
  validFileChunks,
} from '@/services/chat/codecs/media-items';
import { FILE_MAX_BYTES } from '@/services/chat/codecs/media-limits';
import { ServiceError } from '@/services/http/service-error';
import { utf8 } from '@/services/store/bytes';

// The keys in this file name decrypted copies. A key consists of the identity, "/", and a hash of
// the encrypted objects and their keys. If the same content is uploaded again, it has new
// encryption keys, and so another cache key.

/** A file's item in its message, or only the item's `ref` if the file was uploaded in one piece. */
export type FileReference = FrameMediaRef | MediaItem;

export type FileSource =
  { kind: 'single'; ref: FrameMediaRef } | { kind: 'file-chunks'; chunks: ChunkManifest };

export function imageCacheKey(owner: Did, ref: FrameMediaRef): string {
  if (!hasKeys(ref) || !isSize(ref.size) || ref.size === 0 || ref.size > FILE_MAX_BYTES) {
    throw new ServiceError('ERR_IMAGE_REF', 'Image reference is incomplete or size is invalid');
  }
  return keyOf(owner, factsOf(ref));
}

export const videoCacheKey = (owner: Did, item: MediaItem): string => keyOf(owner, layoutOf(item));

export function fileCacheKey(owner: Did, file: FileReference): string {
  const source = fileSource(file);
  if (source.kind === 'file-chunks') {
    return keyOf(owner, ['file-chunks', ...layoutOf(file as MediaItem)]);
  }
  const { ref } = source;
  if (!hasKeys(ref) || !/^[0-9a-f]{64}$/i.test(ref.sha256) || !isSize(ref.size)) throw incomplete();
  return keyOf(owner, factsOf(ref));
}

export function fileSource(file: FileReference): FileSource {
  if (!('mime' in file)) return { kind: 'single', ref: file };
  const { ref, fileChunks, videoChunks } = file;
  if (videoChunks) throw incomplete();
  if (ref && !fileChunks) return { kind: 'single', ref };
  if (ref || !validFileChunks(fileChunks)) throw incomplete();
  return { kind: 'file-chunks', chunks: fileChunks };
}

/** The size of the decrypted file, in bytes. */
export function fileSourceSize(file: FileReference): number {
  const source = fileSource(file);
  return source.kind === 'single' ? source.ref.size : source.chunks.size;
}

function keyOf(owner: Did, facts: readonly unknown[]): string {
  const hash = primitives.sha256(utf8(JSON.stringify(facts)));
  return `${bodyOf(canonicalDid(owner))}/${bytesToHex(hash)}`;
}

const factsOf = ({ sha256, ck, nonce, size }: FrameMediaRef) => [sha256, ck, nonce, size];

function layoutOf(item: MediaItem): unknown[] {
  const { version, chunkSize } = item.videoChunks ??
    item.fileChunks ?? { version: 1, chunkSize: 0 };
  return [item.mime, version, chunkSize, mediaItemSize(item), mediaItemRefs(item).map(factsOf)];
}

const hasKeys = ({ sha256, ck, nonce }: FrameMediaRef): boolean => !!(sha256 && ck && nonce);

const isSize = (size: number): boolean => Number.isSafeInteger(size) && size >= 0;

const incomplete = () => new ServiceError('ERR_FILE_REF', 'File reference is incomplete');
