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

/** The decrypted copy of a deleted message's file, in a cache. */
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
 * Removes the files that deleted messages leave on this device. The database lists these files
 * until they are removed: if the app ends before that, they are removed at the next start. A file
 * that is still being downloaded is removed when the download ends. Files that another message also
 * shows, for example after forwarding, stay.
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
  // Some items of a failed album may never have been uploaded.
  const items = frame ? mediaFrameItems(frame).filter(mediaItemReady) : [];
  // No other message needs these copies: the picture of a link card is uploaded anew for each
  // message, and `text` is null if the media were forwarded.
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
    // With an invalid reference, the picture or file was never downloaded, so there is no copy.
    return hasCode(error, 'ERR_IMAGE_REF') || hasCode(error, 'ERR_FILE_REF');
  }
}

/**
 * The media type of one item. A message only names that of its first item, but an album can mix
 * pictures and videos.
 */
function kindOf({ mime }: MediaItem, { mediaType }: MediaFrame): MediaFrame['mediaType'] {
  if (mediaType === 'file' || mediaType === 'voice') return mediaType;
  return mime.startsWith('video/') ? 'video' : 'image';
}
