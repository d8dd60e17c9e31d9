import type { MessageCommands } from '@/core/message-commands';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { PickedImage } from '@/platform/media/image-picker';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

interface LostPicturePorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  kvRemove(key: string): Promise<void>;
  takeLostPicture(): Promise<PickedImage | null>;
}

/**
 * Android may end the app behind its camera, and keeps the picture for the next start:
 *
 *   camera opens ──> its chat is noted ──the camera answers──> the note goes
 *                                      └─the app ends─> at the next start the picture is sent there
 */
export function createLostPicture({ kvGet, kvSet, kvRemove, takeLostPicture }: LostPicturePorts) {
  let isLookedFor = false;
  const keyOf = (own: Did) => `camera.for.v1.${bodyOf(own)}`;
  const warn = logFailure('[album] 拍照会话记录失败:');

  return {
    async withCameraFor<T>(own: Did, conversationId: string, trip: () => Promise<T>): Promise<T> {
      const noted = kvSet(keyOf(own), conversationId).catch(warn);
      try {
        return await trip();
      } finally {
        await noted;
        await kvRemove(keyOf(own)).catch(warn);
      }
    },

    /** Only the first call counts: a later one could meet a camera that is open. */
    async findLostPicture(own: Did, send: MessageCommands['sendMediaMessage']): Promise<void> {
      if (isLookedFor) return;
      isLookedFor = true;
      const conversationId = await kvGet(keyOf(own));
      if (typeof conversationId !== 'string') return;
      await kvRemove(keyOf(own));
      const picture = await takeLostPicture();
      if (!picture) return;
      const { uri, mimeType, width, height } = picture;
      const result = await send(conversationId, uri, mimeType || 'image/jpeg', width, height);
      if (!result.ok) console.warn('[album] 恢复拍照失败:', result);
    },
  };
}

export const { withCameraFor, findLostPicture } = createLostPicture({
  // Looked up when called: `persist` belongs to a load cycle.
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
  kvRemove: (key) => kvRemove(key),
  takeLostPicture: async () => (await import('@/platform/media/image-picker')).takeLostPicture(),
});
