import type { ChatMessage } from '@/services/chat/chat-records';
import { resolveLocalVideo } from '@/services/media/local-video';
import type { mediaSender, SendOptions } from '@/services/media/media-sender';
import { removePendingSources } from '@/services/media/pending-sources';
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
