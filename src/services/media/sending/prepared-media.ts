import { logFailure } from '@/lib/errors';
import { keepPageFor } from '@/platform/keep-page';
import { fileSystem } from '@/platform/storage/file-system';
import { isPicked } from '@/platform/storage/picked-files';
import type { ChatMessage } from '@/services/chat/chat-records';
import { resolveLocalVideo } from '@/services/media/local-video';
import type { mediaSender, SendOptions } from '@/services/media/media-sender';
import { removePendingSources, retainPendingSources } from '@/services/media/pending-sources';
import type { MediaSendFailure } from './media-outgoing-types';
import type { MediaSend } from './media-send';

/** Media that are ready to be shown as a message and uploaded. */
export interface PreparedMedia {
  /**
   * The message's text, which describes the media. Items that aren't uploaded yet have a
   * placeholder.
   */
  text: string;
  files: Pick<ChatMessage, 'mediaUri' | 'mediaUris' | 'pendingMediaUris'>;
  /**
   * Uploads the media and returns the message's final text. Missing if they are already uploaded.
   */
  upload?(sender: typeof mediaSender, options: SendOptions): Promise<string>;
}

/** Prepares media for sending. The sizes are checked before any file is read or copied. */
export type Prepare = (send: MediaSend) => Promise<PreparedMedia | MediaSendFailure>;

/** Takes the place of an item's reference until the item is uploaded. */
export const placeholderRef = (size = 0) => ({ ck: '', nonce: '', sha256: '', size });

/** The local files from which a message can be uploaded, in the order of its items. */
export const sourcesOf = ({ pendingMediaUris, mediaUris, mediaUri }: ChatMessage): string[] =>
  pendingMediaUris ?? mediaUris ?? (mediaUri ? [mediaUri] : []);

/**
 * Returns the files from which pictures can be sent, also after a restart: copies, if the chosen
 * files may vanish. Undefined if they couldn't be copied.
 */
export async function keepPictures(
  send: MediaSend,
  picked: readonly string[],
): Promise<string[] | undefined> {
  if (!picked.some(mayVanish)) return [...picked];
  const copies = copyWhileCurrent(send, picked, () =>
    retainPendingSources(send.owner ?? 'local', send.id, picked, send.task.signal),
  ).catch(logFailure('[chat] 保留待发送源文件失败:'));
  keepPageFor(copies);
  return copies;
}

/**
 * Whether the file may vanish before it is sent. Browsers forget chosen files when the page closes,
 * and phones may empty their cache folder, where recordings and copies of chosen files are.
 */
const mayVanish = (uri: string): boolean => isPicked(uri) || uri.startsWith(fileSystem.cacheFolder);

/**
 * Copies the files to send. Deletes the copies again if the user has deleted the message, switched
 * the identity or signed out in the meantime.
 */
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
    // Deletes only the new copies. If the message is being sent again, `copies` also has files from
    // the earlier attempt. The message still needs them when the user returns to the identity.
    const made = copies.filter(
      (uri, index) => resolveLocalVideo(uri) !== resolveLocalVideo(sources[index] ?? ''),
    );
    removePendingSources(made);
    throw error;
  }
}
