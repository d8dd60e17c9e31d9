import { CodedError } from '@/lib/errors';
import { mediaFrameItems, mediaFrameReady, parseMedia } from '@/services/chat/codecs/media-frame';
import { OWN_COPY_FOLDERS } from '@/services/media/local-video';
import { archivePendingSources } from '@/services/media/pending-source-archive';
import { removePendingSources } from '@/services/media/pending-sources';
import type { MediaOutgoingPorts } from './media-outgoing-types';
import type { MediaSend } from './media-send';

/** Everything is uploaded: the message says where, and the copies of its files go where received ones lie. */
export function createMediaFrameCompletion({ persistMsg }: Pick<MediaOutgoingPorts, 'persistMsg'>) {
  return async function completeMediaFrame(send: MediaSend, text: string): Promise<void> {
    const { pendingMediaUris: sources = [] } = send.requireMessage();
    const frame = parseMedia(text);
    if (!frame || !mediaFrameReady(frame)) throw new CodedError('MEDIA_UPLOAD_INCOMPLETE');

    // A single video stays where it is, for its sender to play.
    const isArchived = sources.some((uri) => !uri.startsWith(OWN_COPY_FOLDERS.video));
    send.change({ text, progress: 0.99, pendingMediaUris: isArchived ? sources : undefined });
    if (sources.length > 0) await send.save();
    else void persistMsg(send.conversationId, send.requireMessage());
    if (!isArchived) return;

    const kind = frame.mediaType === 'file' ? 'file' : undefined;
    const archived = await archivePendingSources(sources, send.owner, mediaFrameItems(frame), kind);
    const haveAllMoved = archived.every((uri, index) => uri !== sources[index]);
    send.change({
      mediaUri: archived[0],
      ...(archived.length > 1 && { mediaUris: archived }),
      pendingMediaUris: haveAllMoved ? undefined : sources,
    });
    await send.save();
    if (haveAllMoved) removePendingSources(sources);
  };
}
