import type { Did } from '@/lib/did';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';

/** The address of the decrypted picture, if it is whole. */
export declare function readCachedImage(owner: Did, ref: FrameMediaRef): string | null;
export declare function saveCachedImage(
  owner: Did,
  ref: FrameMediaRef,
  bytes: Uint8Array,
): Promise<string>;
export declare function invalidateImageCache(owner: Did, ref: FrameMediaRef): void;
