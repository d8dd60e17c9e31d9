import type { Did } from '@/lib/did';
import type { ChunkManifest, FrameMediaRef } from '@/services/chat/codecs/media-items';

export interface UploadOptions {
  kind: 'video' | 'file';
  maxBytes: number;
  signal?: AbortSignal;
  /** From 0 to 1, never less than before. */
  onProgress?: (progress: number) => void;
}

export interface DownloadOptions<T> {
  kind: 'video' | 'file';
  refs: readonly FrameMediaRef[];
  /** Of all chunks together, decrypted. */
  size: number;
  signal?: AbortSignal;
  onProgress?: (progress: number) => void;
  /** Moves the finished file to where it stays. */
  publish(file: string): Promise<T> | T;
}

export declare const mediaTransfer: {
  uploadMediaChunks(uri: string, options: UploadOptions): Promise<ChunkManifest>;
  downloadMediaChunks<T>(owner: Did, options: DownloadOptions<T>): Promise<T>;
};
