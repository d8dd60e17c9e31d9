import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { textsNowhere } from '@/services/chat/chat-dao';
import type { ChatMessage } from '@/services/chat/chat-records';
import {
  isMediaPayload,
  type MediaFrame,
  mediaFrameItems,
  parseMedia,
} from '@/services/chat/codecs/media-frame';
import {
  type FrameMediaRef,
  type MediaItem,
  mediaItemReady,
} from '@/services/chat/codecs/media-items';
import type { AccountDb } from '@/state/db/create-account-db';
import { removeCachedFile } from './file-cache';
import { invalidateImageCache } from './image-cache';
import { removeCachedVideo } from './video-cache';
import { removeVoiceNote } from './voice-cache';

const REMOVERS: Record<MediaFrame['mediaType'], (owner: Did, item: MediaItem) => void> = {
  image: (owner, { ref }) => ref && invalidateImageCache(owner, ref),
  video: removeCachedVideo,
  file: removeCachedFile,
  voice: removeVoiceNote,
};

const failed = logFailure('[media] 已删除消息的本地副本未删:');
const inTurn = createQueue();
/** What is still to be looked for. */
const deletedBy = new Map<Did, string[]>();

/**
 * Removes the decrypted copies of messages that were deleted, unless another one shows the same, as
 * after forwarding. To look for those takes time, so what is deleted in a row is looked for at once.
 */
export function removeDeletedCopies(
  db: AccountDb,
  owner: Did,
  messages: readonly Pick<ChatMessage, 'text' | 'linkPreview'>[],
): Promise<void> {
  const texts = messages.map(({ text }) => text).filter(isMediaPayload);
  deletedBy.set(owner, [...(deletedBy.get(owner) ?? []), ...texts]);
  return inTurn(async () => {
    for (const { linkPreview } of messages) {
      if (linkPreview?.image) await removeCardPicture(owner, linkPreview.image).catch(failed);
    }
    const waiting = deletedBy.get(owner) ?? [];
    deletedBy.delete(owner);
    const gone = waiting.length > 0 ? await textsNowhere(db, waiting) : [];
    for (const text of gone) {
      await removeCopies(owner, text).catch(failed);
    }
  });
}

/** Each card of a link has one of its own. */
async function removeCardPicture(owner: Did, picture: FrameMediaRef): Promise<void> {
  invalidateImageCache(owner, picture);
}

async function removeCopies(owner: Did, text: string): Promise<void> {
  const frame = parseMedia(text);
  if (!frame) return;
  // A failed album may lack some.
  for (const item of mediaFrameItems(frame).filter(mediaItemReady)) {
    REMOVERS[kindOf(item, frame)](owner, item);
    if (item.thumbnail) invalidateImageCache(owner, item.thumbnail);
  }
}

/** An album is called after its first item, and holds pictures and videos. */
function kindOf({ mime }: MediaItem, { mediaType }: MediaFrame): MediaFrame['mediaType'] {
  if (mediaType === 'file' || mediaType === 'voice') return mediaType;
  return mime.startsWith('video/') ? 'video' : 'image';
}
