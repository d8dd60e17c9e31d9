import type { ChunkManifest, FrameMediaRef } from '@/services/chat/codecs/media-items';
import { MEDIA_CHUNK_BYTES } from '@/services/chat/codecs/media-limits';
import { ServiceError } from '@/services/http/service-error';
import { checkLocalMediaSize } from '@/services/media/media-size';
import { mediaKey, type presignMedia } from '@/services/media/objects/media-gateway';
import { assertTransferActive, linkedController } from './transfer-cancellation';
import { createTransferChunks, type SealedChunk } from './transfer-chunks';
import type { transferIo } from './transfer-io';
import { startTransferNetwork, yieldTransferNetwork } from './transfer-network';
import { startMediaTransferPerf } from './transfer-perf';
import { risingProgress } from './transfer-progress';
import type { transferRequests } from './transfer-requests';
import { SEAL_BYTES, TRANSFER_STORAGE_RESERVE_BYTES } from './transfer-storage';

export interface UploadPorts {
  io: typeof transferIo;
  requests: Pick<typeof transferRequests, 'uploadTransferFile'>;
  presignMedia: typeof presignMedia;
}

export interface UploadOptions {
  kind: 'video' | 'file';
  maxBytes: number;
  signal?: AbortSignal;
  /** Called with a number from 0 to 1 that never decreases. */
  onProgress?: (progress: number) => void;
}

/** Encrypts and uploads a file chunk by chunk. The next chunk is prepared while one is uploaded. */
export function createTransferUpload(ports: UploadPorts) {
  const { io, requests, presignMedia } = ports;
  const { sealTransferChunk } = createTransferChunks(io);
  /**
   * The uploaded chunks of failed uploads, by file. The next attempt continues from there, so that
   * a large video gets through even on a bad connection.
   */
  const begun = new Map<string, { size: number; refs: FrameMediaRef[] }>();

  return async function upload(uri: string, options: UploadOptions): Promise<ChunkManifest> {
    const { kind, maxBytes } = options;
    const { signal, abort, unlink } = linkedController(options.signal);
    const report = risingProgress(options.onProgress, signal);
    const perf = startMediaTransferPerf(kind, 'send');
    const startedAt = performance.now();
    const staged = new Set<string>();
    let stage = 'inspect_size';
    let input: Awaited<ReturnType<typeof io.openTransferInput>> | undefined;
    let sending: Promise<void> | undefined;
    let size = 0;

    async function inspectSize(): Promise<void> {
      const check = await checkLocalMediaSize(uri, maxBytes);
      assertTransferActive(signal);
      const isFit = check.ok && Number.isSafeInteger(check.size) && check.size >= 0;
      if (!isFit || (check.size === 0 && kind === 'video')) {
        throw wrongSize('Media size unavailable or over limit');
      }
      size = check.size;
    }

    async function openSource() {
      stage = 'open_local';
      input = await io.openTransferInput(uri);
      assertTransferActive(signal);
      if (input.handle.size !== size) throw wrongSize('Media source size changed');
      return input.handle;
    }

    async function seal(source: Awaited<ReturnType<typeof openSource>>, offset: number) {
      assertTransferActive(signal);
      stage = 'seal_stage_chunk';
      const begunAt = performance.now();
      // Space is needed for two encrypted chunks: the one that is being uploaded and the next one.
      const sealedBytes = 2 * (Math.min(MEDIA_CHUNK_BYTES, size) + SEAL_BYTES);
      io.assertTransferSpace(sealedBytes + TRANSFER_STORAGE_RESERVE_BYTES, stage);
      const length = Math.min(MEDIA_CHUNK_BYTES, size - offset);
      const chunk = await sealTransferChunk(source, length, perf, chunkNumber(offset));
      staged.add(chunk.file);
      perf.mark(stage, begunAt, length, chunkNumber(offset));
      return chunk;
    }

    function send({ file, ref }: SealedChunk, offset: number) {
      const begunAt = performance.now();
      const work = async (onBegun: () => void) => {
        const url = await presignMedia(mediaKey(ref.sha256), 'put');
        assertTransferActive(signal);
        const onProgress = (done: number) =>
          report(size ? (offset + ref.size * done) / size : done);
        const sent = requests.uploadTransferFile(url, file, onProgress, signal);
        onBegun();
        await sent;
        perf.mark('upload_chunk', begunAt, ref.size, chunkNumber(offset));
      };
      return startTransferNetwork('upload_chunk', work, signal);
    }

    async function sendAll(): Promise<ChunkManifest> {
      await inspectSize();
      const source = await openSource();
      const former = begun.get(uri);
      const refs = former?.size === size ? former.refs : [];
      begun.set(uri, { size, refs });
      const start = refs.length * MEDIA_CHUNK_BYTES;
      source.offset = start;
      let chunk: SealedChunk | undefined = await seal(source, start);
      for (let offset = start; chunk; offset += MEDIA_CHUNK_BYTES) {
        const { started, result } = send(chunk, offset);
        sending = result;
        let next: SealedChunk | undefined;
        if (offset + MEDIA_CHUNK_BYTES < size) {
          await yieldTransferNetwork(started);
          next = await seal(source, offset + MEDIA_CHUNK_BYTES);
        }
        stage = 'upload_chunk';
        await result;
        assertTransferActive(signal);
        io.removeTransferTemp(chunk.file);
        staged.delete(chunk.file);
        report(size ? (offset + chunk.ref.size) / size : 1);
        refs.push(chunk.ref);
        chunk = next;
      }
      begun.delete(uri);
      if (source.size !== size) throw wrongSize('Media source changed during upload');
      return { version: 2, size, chunkSize: MEDIA_CHUNK_BYTES, refs };
    }

    try {
      const manifest = await sendAll();
      perf.mark('total', startedAt, size);
      return manifest;
    } catch (error) {
      if (signal.aborted) begun.delete(uri);
      abort();
      perf.fail(stage, error);
      perf.mark('total_failed', startedAt);
      throw error;
    } finally {
      await sending?.catch(() => {});
      for (const file of staged) io.removeTransferTemp(file);
      input?.dispose();
      unlink();
    }
  };
}

const chunkNumber = (offset: number): number => offset / MEDIA_CHUNK_BYTES + 1;

const wrongSize = (message: string) => new ServiceError('ERR_MEDIA_SIZE', message);
