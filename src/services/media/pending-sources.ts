import type { Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import { MEDIA_CHUNK_BYTES } from '@/services/chat/codecs/media-limits';
import {
  copySource,
  OWN_COPY_FOLDERS,
  resolveLocalVideo,
  withoutDocumentFolder,
} from './local-video';
import { assertTransferActive } from './transfer/transfer-cancellation';
import { transferIo } from './transfer/transfer-io';
import { SEAL_BYTES, TRANSFER_STORAGE_RESERVE_BYTES } from './transfer/transfer-storage';

// What is being sent is copied first, so that it can be sent again after the app has ended.

const rootOf = (kind: keyof typeof OWN_COPY_FOLDERS): string =>
  fileSystem.documentFolder + OWN_COPY_FOLDERS[kind];

/** Whether the address is that of such a copy. Single videos have a folder of their own. */
export const isPendingSource = (uri: string): boolean => uri.startsWith(rootOf('media'));

/**
 * Gives the copies, without the documents folder, in the order of the sources. One that is such a
 * copy already stays as it is.
 */
export async function retainPendingSources(
  owner: Did,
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

/** Of a file, whose size was found before. */
export async function retainPendingFile(
  owner: Did,
  messageId: string,
  uri: string,
  size: number,
  signal: AbortSignal,
): Promise<string[]> {
  assertTransferActive(signal);
  // Beside the copy, one sealed chunk is on its way while the next is made.
  const sealedChunks = 2 * (Math.min(size, MEDIA_CHUNK_BYTES) + SEAL_BYTES);
  const required = size + sealedChunks + TRANSFER_STORAGE_RESERVE_BYTES;
  transferIo.assertTransferSpace(required, 'retain_file_source');
  const retained = await retainPendingSources(owner, messageId, [uri], signal);
  const [copy = ''] = retained;
  if (fileSystem.info(resolveLocalVideo(copy))?.size === size) return retained;
  removePendingSources(retained);
  throw new CodedError('ERR_MEDIA_SOURCE_CHANGED');
}

/** Leaves alone whatever isn't such a copy. */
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
