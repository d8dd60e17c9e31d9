import type { FrameMediaRef } from '@/services/chat/codecs/media-items';

/** Nothing to show yet: received pictures can't be fetched so far. */
export function useImagePreview(
  _preview?: FrameMediaRef,
  _full?: FrameMediaRef,
  localUri?: string,
): { uri: string | null; onError: () => void } {
  return { uri: localUri ?? null, onError: () => {} };
}
