import { fileSystem } from '@/platform/storage/file-system';
import { isPicked } from '@/platform/storage/picked-files';
import type { ChatMessage } from '@/services/chat/chat-records';
import { resolveLocalVideo } from '@/services/media/local-video';
import type { mediaSender, SendOptions } from '@/services/media/media-sender';
import { removePendingSources, retainPendingSources } from '@/services/media/pending-sources';
import type { MediaSendFailure } from './media-outgoing-types';
import type { MediaSend } from './media-send';

/** Media that can be shown as a message and uploaded. */
export interface PreparedMedia {
  /** Of the message, until everything is uploaded. */
  text: string;
  files: Pick<ChatMessage, 'mediaUri' | 'mediaUris' | 'pendingMediaUris'>;
  /** Gives the text that goes to others. Missing when that is known already. */
  upload?(sender: typeof mediaSender, options: SendOptions): Promise<string>;
}

/** Nothing is read or copied before it is known to be small enough. */
export type Prepare = (send: MediaSend) => Promise<PreparedMedia | MediaSendFailure>;

/** Stands for what isn't uploaded yet. */
export const placeholderRef = (size = 0) => ({ ck: '', nonce: '', sha256: '', size });

/** The files that a message can be uploaded from, in the order of its items. */
export const sourcesOf = ({ pendingMediaUris, mediaUris, mediaUri }: ChatMessage): string[] =>
  pendingMediaUris ?? mediaUris ?? (mediaUri ? [mediaUri] : []);

/** So that a picture or a voice note can be sent again after the app has ended. */
export async function keepSources(send: MediaSend): Promise<void> {
  const message = send.requireMessage();
  if (message.pendingMediaUris) return;
  const sources = sourcesOf(message);
  const copy = () =>
    retainPendingSources(send.owner ?? 'local', send.id, sources, send.task.signal);
  const kept = sources.some(mayVanish) ? await copyWhileCurrent(send, sources, copy) : sources;
  send.change({ pendingMediaUris: kept });
}

/** Browsers forget what was chosen, and phones empty the folder where they put what was recorded. */
const mayVanish = (uri: string): boolean => isPicked(uri) || uri.startsWith(fileSystem.cacheFolder);

/** Takes back copies that nobody needs any more. */
export async function copyWhileCurrent(
  send: MediaSend,
  sources: readonly string[],
  copy: () => Promise<string[]>,
): Promise<string[]> {
  const copies = await copy();
  try {
    send.requireCurrent();
    return copies;
  } catch (error) {
    // A message that is sent again has no others than those it had before.
    const made = copies.filter(
      (uri, index) => resolveLocalVideo(uri) !== resolveLocalVideo(sources[index] ?? ''),
    );
    removePendingSources(made);
    throw error;
  }
}
