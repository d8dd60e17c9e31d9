import type { Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { type MediaFrame, mediaFrameItems, parseMedia } from '@/services/chat/codecs/media-frame';
import { type MediaItem, mediaItemReady } from '@/services/chat/codecs/media-items';
import {
  type DeletedMedia,
  forgetDeletedMedia,
  listDeletedMedia,
} from '@/services/chat/tables/deleted-media';
import type { AccountDb } from '@/state/db/create-account-db';
import type { FileReference } from './cache-keys';
import { copyUnderWay } from './copies-under-way';
import { removeCachedFile } from './file-cache';
import { invalidateImageCache } from './image-cache';
import { removePendingSources } from './pending-sources';
import { removeCachedVideo } from './video-cache';
import { removeVoiceNote } from './voice-cache';

/** A decrypted one. */
interface Copy {
  media: FileReference;
  remove(): void;
}

const REMOVERS: Record<MediaFrame['mediaType'], (owner: Did, item: MediaItem) => void> = {
  image: (owner, { ref }) => ref && invalidateImageCache(owner, ref),
  video: removeCachedVideo,
  file: removeCachedFile,
  voice: removeVoiceNote,
};

const failed = logFailure('[media] 已删除消息的本地副本未删:');
const inTurn = createQueue();

/**
 * Removes what deleted messages leave on this device:
 *
 *   message deleted ──> noted with it, by the database ──> files removed ──> note removed
 *                                                            ^      │
 *                                                            └──────┴── while a copy is being made
 *
 * What is noted when the app ends goes at the next start. What another message shows as well, as
 * after forwarding, stays.
 */
export const removeDeletedCopies = (db: AccountDb, owner: Did): Promise<void> =>
  inTurn(async () => {
    const gone: number[] = [];
    for (const media of await listDeletedMedia(db)) {
      removePendingSources(media.files);
      const copies = copiesOf(owner, media);
      const areRemoved = copies.map(isRemoved).every(Boolean);
      const late = copies.flatMap(({ media }) => copyUnderWay(owner, media) ?? []);
      if (late.length > 0) {
        void Promise.all(late).then(() => removeDeletedCopies(db, owner).catch(failed));
      } else if (areRemoved) gone.push(media.id);
    }
    if (gone.length > 0) await forgetDeletedMedia(db, gone);
  });

function copiesOf(owner: Did, { text, picture }: DeletedMedia): Copy[] {
  const frame = text === null ? null : parseMedia(text);
  // A failed album may lack some.
  const items = frame ? mediaFrameItems(frame).filter(mediaItemReady) : [];
  // Each card of a link has a picture of its own.
  const pictures = [picture, ...items.map(({ thumbnail }) => thumbnail)].filter((ref) => !!ref);
  return [
    ...pictures.map((media) => ({ media, remove: () => invalidateImageCache(owner, media) })),
    ...items.map((media) => ({
      media,
      remove: () => frame && REMOVERS[kindOf(media, frame)](owner, media),
    })),
  ];
}

function isRemoved({ remove }: Copy): boolean {
  try {
    remove();
    return true;
  } catch (error) {
    failed(error);
    // A stranger's reference that names nothing has no copy either.
    return hasCode(error, 'ERR_IMAGE_REF') || hasCode(error, 'ERR_FILE_REF');
  }
}

/** An album is called after its first item, and holds pictures and videos. */
function kindOf({ mime }: MediaItem, { mediaType }: MediaFrame): MediaFrame['mediaType'] {
  if (mediaType === 'file' || mediaType === 'voice') return mediaType;
  return mime.startsWith('video/') ? 'video' : 'image';
}
