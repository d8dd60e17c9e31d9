import { CodedError, logFailure } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import { MEDIA_CHUNK_BYTES } from '@/services/chat/codecs/media-limits';
import {
  copySource,
  type MediaOwner,
  OWN_COPY_FOLDERS,
  resolveLocalVideo,
  withoutDocumentFolder,
} from './local-video';
import { assertTransferActive } from './transfer/transfer-cancellation';
import { transferIo } from './transfer/transfer-io';
import { SEAL_BYTES, TRANSFER_STORAGE_RESERVE_BYTES } from './transfer/transfer-storage';

// If media may vanish, they are copied to one of `OWN_COPY_FOLDERS` before they are sent, so that
// they can be sent again after a restart.

const rootOf = (kind: keyof typeof OWN_COPY_FOLDERS): string =>
  fileSystem.documentFolder + OWN_COPY_FOLDERS[kind];

/**
 * Whether the file is a copy that was made for sending. A video that is sent alone is copied to
 * another folder and doesn't count.
 */
export const isPendingSource = (uri: string): boolean => uri.startsWith(rootOf('media'));

/**
 * Copies media before they are sent. Returns the paths of the copies relative to the documents
 * folder, in the order of the sources. A source that already is such a copy isn't copied again.
 */
export async function retainPendingSources(
  owner: MediaOwner,
  messageId: string,
  uris: readonly string[],
  signal?: AbortSignal,
): Promise<string[]> {
  assertTransferActive(signal);
  const folder = `${rootOf('media')}${encodeURIComponent(owner)}/${encodeURIComponent(messageId)}/`;
  const retained: string[] = [];
  const made: string[] = [];
  try {
    for (const [index, uri] of uris.entries()) {
      assertTransferActive(signal);
      const source = resolveLocalVideo(uri);
      const target = `${folder}${index}${extensionOf(uri)}`;
      retained.push(withoutDocumentFolder(target));
      if (source === target && fileSystem.info(target)) continue;
      await copySource(source, target);
      made.push(target);
      assertTransferActive(signal);
    }
    return retained;
  } catch (error) {
    removePendingSources(made);
    throw error;
  }
}

/**
 * Copies a file before it is sent. Fails if the copy isn't `size` bytes long, because the file has
 * then changed since the caller measured it.
 */
export async function retainPendingFile(
  owner: MediaOwner,
  messageId: string,
  uri: string,
  size: number,
  signal: AbortSignal,
): Promise<string[]> {
  assertTransferActive(signal);
  // There must be space for the copy of the file and for two encrypted chunks: one is uploaded
  // while the next is prepared.
  const sealedChunks = 2 * (Math.min(size, MEDIA_CHUNK_BYTES) + SEAL_BYTES);
  const required = size + sealedChunks + TRANSFER_STORAGE_RESERVE_BYTES;
  transferIo.assertTransferSpace(required, 'retain_file_source');
  const retained = await retainPendingSources(owner, messageId, [uri], signal);
  const [copy = ''] = retained;
  if (fileSystem.info(resolveLocalVideo(copy))?.size === size) return retained;
  removePendingSources(retained);
  throw new CodedError('ERR_MEDIA_SOURCE_CHANGED');
}

/** Deletes the copies of media that were being sent. All other files are ignored. */
export function removePendingSources(uris: readonly string[]): void {
  for (const uri of uris.map(resolveLocalVideo)) {
    if (!isPendingSource(uri) && !uri.startsWith(rootOf('video'))) continue;
    try {
      fileSystem.remove(uri);
      const folder = uri.slice(0, uri.lastIndexOf('/') + 1);
      if (fileSystem.info(folder) && fileSystem.list(folder).length === 0) {
        fileSystem.remove(folder);
      }
    } catch (error) {
      logFailure('[pending-media] 清理副本失败:')(error);
    }
  }
}

const extensionOf = (uri: string): string =>
  /\.[a-z\d]{1,8}$/i.exec(uri.split(/[?#]/, 1)[0] ?? '')?.[0] ?? '.bin';
