import type { Did } from '@/lib/did';
import { checkLocalMediaSize } from '@/services/media/media-size';
import { presignMedia } from '@/services/media/objects/media-gateway';
import {
  createTransferDownload,
  type DownloadOptions,
  type DownloadPorts,
} from './transfer-download';
import { transferIo } from './transfer-io';
import { createTransferScheduler } from './transfer-queue';
import { transferRequests } from './transfer-requests';
import { createTransferUpload, type UploadOptions, type UploadPorts } from './transfer-upload';
import { createTransferWorkspace } from './transfer-workspace';

/**
 * Videos and files travel in chunks of 8 MiB, each an object of its own with its own key:
 *
 *   source ── read ── seal ── temporary file ── PUT ──▶ media store
 *                       ▲ the next chunk, meanwhile       │
 *   cache ◀── publish ── merged file ◀── open ◀── file ◀── GET
 *
 * One transfer runs at a time. Only requests are tried again; any other failure ends the transfer,
 * and nothing of it stays behind.
 */
export function createMediaTransfer(ports: UploadPorts & DownloadPorts) {
  const { runMediaTransfer } = createTransferScheduler();
  const upload = createTransferUpload(ports);
  const download = createTransferDownload(ports);

  return {
    uploadMediaChunks: (uri: string, options: UploadOptions) =>
      runMediaTransfer(() => upload(uri, options), options.signal),
    downloadMediaChunks: (owner: Did, options: DownloadOptions): Promise<string> =>
      runMediaTransfer(() => download(owner, options), options.signal),
  };
}

export const mediaTransfer = createMediaTransfer({
  io: transferIo,
  requests: transferRequests,
  checkLocalMediaSize,
  createTransferWorkspace,
  presignMedia,
});
