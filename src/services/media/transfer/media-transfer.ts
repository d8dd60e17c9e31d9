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
 * One upload and one download run at a time: nobody waits for a film of his own to read a letter.
 * Only requests are tried again; any other failure ends the transfer, and leaves no file behind. An
 * upload that is begun anew goes on with the chunk that failed.
 */
export function createMediaTransfer(ports: UploadPorts & DownloadPorts) {
  const uploads = createTransferScheduler();
  const downloads = createTransferScheduler();
  const upload = createTransferUpload(ports);
  const download = createTransferDownload(ports);

  return {
    uploadMediaChunks: (uri: string, options: UploadOptions) =>
      uploads.runMediaTransfer(() => upload(uri, options), options.signal),
    downloadMediaChunks: (owner: Did, options: DownloadOptions): Promise<string> =>
      downloads.runMediaTransfer(() => download(owner, options), options.signal),
  };
}

export const mediaTransfer = createMediaTransfer({
  io: transferIo,
  requests: transferRequests,
  checkLocalMediaSize,
  createTransferWorkspace,
  presignMedia,
});
