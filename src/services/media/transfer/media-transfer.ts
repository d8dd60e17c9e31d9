import type { Did } from '@/lib/did';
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
 * Transfers videos and files in chunks of 8 MiB, each as an object of its own with its own key:
 *
 *   source ── read ── encrypt ── temporary file ── PUT ──▶ media store
 *                       ▲ the next chunk, meanwhile          │
 *   cache ◀── publish ── merged file ◀── decrypt ◀── file ◀── GET
 *
 * One upload and one download run at a time, so that a long upload doesn't delay downloads. Only
 * requests are repeated. Any other failure ends the transfer and deletes its files. If a failed
 * upload is started again, it continues with the chunk that failed.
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
  createTransferWorkspace,
  presignMedia,
});
