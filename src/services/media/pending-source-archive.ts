import type { Did } from '@/lib/did';
import { CodedError, messageOf } from '@/lib/errors';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import type { MediaItem } from '@/services/chat/codecs/media-items';
import { storeFile } from './file-cache';
import { readCachedImage } from './image-cache';
import { resolveLocalVideo } from './local-video';
import { isPendingSource } from './pending-sources';
import { cacheSentVideo } from './video-cache';
import { cacheSentVoiceNote } from './voice-cache';

/**
 * Stores sent media in the caches for received media, and returns their new addresses. One that
 * can't be stored keeps its address. The caller has to delete the copies that were made for
 * sending, because not all of them are moved.
 */
export async function archivePendingSources(
  uris: readonly string[],
  owner: Did | null,
  items: readonly MediaItem[],
  kind?: MediaFrame['mediaType'],
): Promise<string[]> {
  if (uris.length !== items.length) throw new CodedError('MEDIA_SOURCE_COUNT_MISMATCH');
  const archived: string[] = [];
  for (const [index, item] of items.entries()) {
    const uri = uris[index] ?? '';
    try {
      const source = resolveLocalVideo(uri);
      archived.push(isPendingSource(source) ? await archive(source, owner, item, kind) : uri);
    } catch (error) {
      const { code } = Object(error);
      console.warn('[pending-media] archive_failed', { index, code, message: messageOf(error) });
      archived.push(uri);
    }
  }
  return archived;
}

async function archive(
  source: string,
  owner: Did | null,
  item: MediaItem,
  kind?: MediaFrame['mediaType'],
): Promise<string> {
  if (!owner) throw new CodedError('MEDIA_ACCOUNT_REQUIRED');
  if (kind === 'file') return storeFile(owner, item, source, { consume: true });
  if (item.mime.startsWith('video/')) return cacheSentVideo(owner, item, source);
  if (kind === 'voice' && item.ref) {
    return cacheSentVoiceNote(owner, item.ref.sha256, item.mime, source);
  }
  // The picture was already stored in the cache when it was sent.
  const cached = item.ref && readCachedImage(owner, item.ref);
  if (cached) return cached;
  throw new CodedError('MEDIA_SENT_CACHE_MISSING');
}
