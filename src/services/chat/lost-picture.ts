import type { MessageCommands } from '@/core/message-commands';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import { removeChosenCopy } from '@/services/media/media-folders';
import { kvGet, kvRemove, kvSet } from '@/state/persist';

interface LostPicturePorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  kvRemove(key: string): Promise<void>;
  image(): Promise<Pick<typeof import('@/platform/media/image'), 'imageSize' | 'saveJpeg'>>;
}

interface Trip {
  conversationId: string;
  begunAt: number;
}

/** Here the camera puts its picture. The package removes that file once it has heard of it. */
const FOLDER = `${fileSystem.cacheFolder}ImagePicker/`;

/**
 * Android may end the app behind its camera, and then nobody hears of the picture:
 *
 *   camera opens ──> its chat is noted ──the camera answers──> the note goes
 *                                      └─the app ends─> at the next start the picture stands in that
 *                                                       chat, unsent: the user knows whether it was to go
 */
export function createLostPicture({ kvGet, kvSet, kvRemove, image }: LostPicturePorts) {
  const lookedFor = new Set<Did>();
  const keyOf = (own: Did) => `camera.for.v1.${bodyOf(own)}`;
  const warn = logFailure('[album] 拍照会话记录失败:');

  return {
    async withCameraFor<T>(own: Did, conversationId: string, trip: () => Promise<T>): Promise<T> {
      const note: Trip = { conversationId, begunAt: Date.now() };
      const noted = kvSet(keyOf(own), note).catch(warn);
      try {
        return await trip();
      } finally {
        await noted;
        await kvRemove(keyOf(own)).catch(warn);
      }
    },

    /** Only an identity's first call counts: a later one could meet a camera that is open. */
    async findLostPicture(own: Did, send: MessageCommands['sendMediaMessage']): Promise<void> {
      if (lookedFor.has(own)) return;
      lookedFor.add(own);
      const { conversationId, begunAt }: Partial<Trip> = Object(await kvGet(keyOf(own)));
      if (!conversationId || !begunAt) return;
      // First, so that a picture that ends the app can't do so at each start.
      await kvRemove(keyOf(own));
      const found = firstFileSince(begunAt);
      if (!found) return;
      const { imageSize, saveJpeg } = await image();
      const uri = await saveJpeg(found, { quality: 0.85 });
      removeChosenCopy(found);
      const { width, height } = await imageSize(uri);
      const details = { isUnsent: true };
      const result = await send(conversationId, uri, 'image/jpeg', width, height, details);
      if (!result.ok) console.warn('[album] 恢复拍照失败:', result);
    },
  };
}

/** Later ones are of other trips. It is empty when no picture was taken. */
function firstFileSince(time: number): string | null {
  if (!fileSystem.info(FOLDER)) return null;
  const [first] = fileSystem
    .list(FOLDER)
    .map((name) => ({
      uri: FOLDER + name,
      size: 0,
      modifiedAt: 0,
      ...fileSystem.info(FOLDER + name),
    }))
    .filter(({ modifiedAt }) => modifiedAt >= time)
    .sort((a, b) => a.modifiedAt - b.modifiedAt);
  return first?.size ? first.uri : null;
}

export const { withCameraFor, findLostPicture } = createLostPicture({
  // Looked up when called: `persist` belongs to a load cycle.
  kvGet: (key) => kvGet(key),
  kvSet: (key, value) => kvSet(key, value),
  kvRemove: (key) => kvRemove(key),
  image: () => import('@/platform/media/image'),
});
