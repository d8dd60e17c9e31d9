import { CodedError } from '@/lib/errors';
import { mediaFrameItems, mediaFrameReady, parseMedia } from '@/services/chat/codecs/media-frame';
import type { MediaItem } from '@/services/chat/codecs/media-items';
import { readCachedImage } from '@/services/media/image-cache';
import { resolveLocalVideo } from '@/services/media/local-video';
import { removeChosenCopy } from '@/services/media/media-folders';
import { archivePendingSources } from '@/services/media/pending-source-archive';
import { isPendingSource, removePendingSources } from '@/services/media/pending-sources';
import type { MediaSend } from './media-send';

/**
 * Puts `text`, which describes the uploaded items, into the message. Copies that were made for
 * sending are deleted, or move to the caches for received media if the chat shows them. Only a
 * video that was sent alone keeps its copy.
 */
export async function completeMediaFrame(send: MediaSend, text: string): Promise<void> {
  const { pendingMediaUris: sources = [], mediaUri } = send.requireMessage();
  const frame = parseMedia(text);
  if (!frame || !mediaFrameReady(frame)) throw new CodedError('MEDIA_UPLOAD_INCOMPLETE');

  // The copies that the app made of the sent files. If a video was sent alone, its copy isn't among
  // them, because the sender's chat still plays it.
  const copies = sources.filter((uri) => isPendingSource(resolveLocalVideo(uri)));
  const isArchived = copies.length > 0 && mediaUri === sources[0];
  send.change({ text, progress: 0.99, pendingMediaUris: isArchived ? sources : undefined });
  await send.save();
  if (!isArchived) {
    removePendingSources(copies);
    return leavePicked(send, mediaFrameItems(frame));
  }

  const items = mediaFrameItems(frame);
  const archived = await archivePendingSources(sources, send.owner, items, frame.mediaType);
  const haveAllMoved = archived.every((uri, index) => uri !== sources[index]);
  send.change({
    mediaUri: archived[0],
    ...(archived.length > 1 && { mediaUris: archived }),
    pendingMediaUris: haveAllMoved ? undefined : sources,
  });
  await send.save();
  if (haveAllMoved) removePendingSources(sources);
}

/**
 * Sent pictures are also in the cache. Shows them from there, and deletes the files that the camera
 * or the picker has made.
 */
function leavePicked(send: MediaSend, items: readonly MediaItem[]): void {
  const { mediaUri = '', mediaUris = [mediaUri] } = send.requireMessage();
  const { owner } = send;
  const shown = mediaUris.map((uri, index) => {
    const ref = items[index]?.ref;
    return (owner && ref && readCachedImage(owner, ref)) || uri;
  });
  if (shown.every((uri, index) => uri === mediaUris[index])) return;
  send.change({ mediaUri: shown[0], ...(shown.length > 1 && { mediaUris: shown }) });
  for (const [index, uri] of mediaUris.entries()) if (uri !== shown[index]) removeChosenCopy(uri);
}
