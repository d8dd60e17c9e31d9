import type { Did } from '@/lib/did';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { mediaKey, type presignMedia } from '@/services/media/objects/media-gateway';
import { assertTransferActive, linkedController } from './transfer-cancellation';
import { createTransferChunks } from './transfer-chunks';
import type { transferIo } from './transfer-io';
import { startTransferNetwork, yieldTransferNetwork } from './transfer-network';
import { startMediaTransferPerf } from './transfer-perf';
import { risingProgress } from './transfer-progress';
import type { transferRequests } from './transfer-requests';
import {
  classifyTransferStorageError,
  downloadRequiredBytes,
  SEAL_BYTES,
  TransferStorageError,
} from './transfer-storage';
import type { createTransferWorkspace, TransferWorkspace } from './transfer-workspace';

export interface DownloadPorts {
  io: typeof transferIo;
  requests: Pick<typeof transferRequests, 'downloadTransferFile'>;
  createTransferWorkspace: typeof createTransferWorkspace;
  presignMedia: typeof presignMedia;
}

export interface DownloadOptions {
  kind: 'video' | 'file';
  /**
   * The location and key of each encrypted chunk, at least one. The caller has checked them and
   * `size`.
   */
  refs: readonly FrameMediaRef[];
  /** The size of the decrypted file. */
  size: number;
  signal?: AbortSignal;
  /**
   * Called with a number from 0 to 1 that never decreases. 1 means that the file is in its final
   * place.
   */
  onProgress?: (progress: number) => void;
  /** Moves the finished file to its final place, and returns that place. */
  publish(file: string): Promise<string> | string;
}

/** The highest progress before the file is in its final place. */
const MOST_PROGRESS = 0.99;

/**
 * Downloads and decrypts a file chunk by chunk. While a chunk is added to the file, the next one is
 * already being downloaded.
 */
export function createTransferDownload(ports: DownloadPorts) {
  const { io, requests, presignMedia } = ports;
  const { appendTransferChunk } = createTransferChunks(io);

  return async function download(owner: Did, options: DownloadOptions): Promise<string> {
    const { kind, refs, size } = options;
    const { signal, abort, unlink } = linkedController(options.signal);
    const perf = startMediaTransferPerf(kind, 'receive', size);
    const startedAt = performance.now();
    const sizes = refs.map((ref) => ref.size);
    let stage = 'prepare_storage';
    let current = 0;
    let workspace: TransferWorkspace | undefined;
    let output: ReturnType<typeof io.createTransferOutput> | undefined;
    let arriving: Promise<string> | undefined;
    let published: string | undefined;

    const report = risingProgress(options.onProgress, signal);
    const sealedTotal = size + SEAL_BYTES * refs.length;
    const received = refs.map(() => 0);
    function receive(index: number, done: number): void {
      if (!Number.isFinite(done)) return;
      const sealed = (sizes[index] as number) + SEAL_BYTES;
      const bytes = sealed * Math.min(1, Math.max(0, done));
      received[index] = Math.max(received[index] as number, bytes);
      const sum = received.reduce((total, part) => total + part, 0);
      report(Math.min(MOST_PROGRESS, sum / sealedTotal));
    }

    const requiredBytes = () =>
      downloadRequiredBytes(sizes, current, workspace?.bytesOnDisk() ?? 0);

    function fetchChunk(index: number, folder: TransferWorkspace) {
      const ref = refs[index] as FrameMediaRef;
      const begunAt = performance.now();
      const work = async (onBegun: () => void) => {
        const url = await presignMedia(mediaKey(ref.sha256), 'get');
        assertTransferActive(signal);
        const onProgress = (done: number) => receive(index, done);
        const sealedBytes = ref.size + SEAL_BYTES;
        const file = requests.downloadTransferFile(url, sealedBytes, onProgress, folder, signal);
        onBegun();
        await file;
        perf.mark('download_chunk', begunAt, ref.size, index + 1);
        receive(index, 1);
        return file;
      };
      return startTransferNetwork('download_chunk', work, signal);
    }

    async function fetchAll(): Promise<string> {
      report(0);
      assertTransferActive(signal);
      const folder = ports.createTransferWorkspace(owner);
      workspace = folder;
      io.assertTransferSpace(requiredBytes(), stage);
      const merged = io.createTransferOutput(folder);
      output = merged;

      arriving = fetchChunk(0, folder).result;
      for (const [index, ref] of refs.entries()) {
        current = index;
        stage = 'download_chunk';
        const file: string = await (arriving as Promise<string>);
        assertTransferActive(signal);
        io.assertTransferSpace(requiredBytes(), 'prepare_append_chunk');
        if (index + 1 < refs.length) {
          const next = fetchChunk(index + 1, folder);
          arriving = next.result;
          await yieldTransferNetwork(next.started);
        }
        assertTransferActive(signal);
        stage = 'open_append_chunk';
        const begunAt = performance.now();
        await appendTransferChunk(file, ref, merged, perf, index + 1);
        perf.mark(stage, begunAt, ref.size, index + 1);
        assertTransferActive(signal);
        io.removeTransferTemp(file);
      }

      const message = 'Merged media size does not match manifest';
      io.assertTransferFile(merged.file, size, 'validate_merged_media', message);
      output = undefined;
      merged.handle.close();
      assertTransferActive(signal);
      stage = 'save_cache';
      const place = await options.publish(merged.file);
      assertTransferActive(signal);
      published = place;
      return place;
    }

    /**
     * If the disk was full or a temporary file is missing, returns an error that says so. Returns
     * any other error unchanged.
     */
    function explain(error: unknown): unknown {
      try {
        const storage = {
          stage: error instanceof TransferStorageError ? error.storage.stage : stage,
          requiredBytes: requiredBytes(),
          availableBytes: io.availableTransferBytes(),
        };
        const explained = classifyTransferStorageError(error, storage);
        if (explained instanceof TransferStorageError) {
          const causeCode = Object(error).code;
          const { code, storage: facts } = explained;
          console.warn('[transfer-download] storage_failed', { kind, code, ...facts, causeCode });
        }
        return explained;
      } catch (failure) {
        console.warn('[transfer-download] storage_context_failed', { kind, stage, error: failure });
        return error;
      }
    }

    try {
      const result = await fetchAll();
      perf.mark('total', startedAt, size);
      report(1);
      return result;
    } catch (failure) {
      abort();
      const error = explain(failure);
      perf.fail(stage, error);
      perf.mark('total_failed', startedAt);
      throw error;
    } finally {
      await arriving?.catch(() => {});
      try {
        output?.handle.close();
      } catch (error) {
        console.warn('[transfer-download] close_output_failed', { kind, error });
      }
      workspace?.dispose(published);
      unlink();
    }
  };
}
