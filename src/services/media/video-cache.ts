import type { Did } from '@/lib/did';
import type { MediaItem } from '@/services/chat/codecs/media-items';

export declare function readCachedVideo(owner: Did, item: MediaItem): string | null;
export declare function cacheSentVideo(
  owner: Did,
  item: MediaItem,
  sourceUri: string,
): Promise<string>;
export declare function saveCachedVideo(owner: Did, item: MediaItem, file: string): Promise<string>;
export declare function removeCachedVideo(owner: Did, item: MediaItem): void;
