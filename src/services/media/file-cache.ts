import type { Did } from '@/lib/did';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import type { FileReference } from './cache-keys';

export declare function readableFile(uri: string, size: number): boolean;
export declare function readCachedFile(owner: Did, file: FileReference): string | null;
export declare function legacyFile(ref: FrameMediaRef, name: string): string | null;
export declare function storeFile(
  owner: Did,
  file: FileReference,
  source: string | Uint8Array,
  options?: { signal?: AbortSignal; consume?: boolean },
): Promise<string>;
export declare function prepareFileShare(
  owner: Did,
  file: FileReference,
  source: string,
  name: string,
  fallbackName: string,
): Promise<string>;
