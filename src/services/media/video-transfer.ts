import type { Did } from '@/lib/did';
import type { ChunkManifest, MediaItem } from '@/services/chat/codecs/media-items';

type OnProgress = (progress: number) => void;

export declare function uploadVideoChunks(
  uri: string,
  onProgress?: OnProgress,
): Promise<ChunkManifest>;
export declare function resolveVideoUri(
  owner: Did,
  item: MediaItem,
  onProgress?: OnProgress,
): Promise<string>;
export declare function invalidateVideoCache(owner: Did, item: MediaItem): void;
