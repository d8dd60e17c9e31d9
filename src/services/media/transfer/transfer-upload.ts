import {
  type ChunkManifest,
  type FrameMediaRef,
} from '@/services/chat/codecs/media-items';
import { MEDIA_CHUNK_BYTES } from '@/services/chat/codecs/media-limits';
import { ServiceError } from '@/services/http/service-error';
import type { checkLocalMediaSize } from '../media-size';
import { mediaKey, type presignMedia } from '../objects/media-gateway';
import { assertTransferActive, linkedController } from './transfer-cancellation';
import { createTransferChunks, type SealedChunk } from './transfer-chunks';
import type { transferIo } from './transfer-io';
import { type NetworkStage, startTransferNetwork, yieldTransferNetwork } from './transfer-network';
import { startMediaTransferPerf } from './transfer-perf';
import { risingProgress } from './transfer-progress';
import type { transferRequests } from './transfer-requests';
import { SEAL_BYTES, TRANSFER_STORAGE_RESERVE_BYTES } from './transfer-storage';

export interface UploadPorts {
  io: typeof transferIo;
  requests: Pick<typeof transferRequests, 'uploadTransferFile'>;
  checkLocalMediaSize: typeof checkLocalMediaSize;
  presignMedia: typeof presignMedia;
}

export interface UploadOptions {
  kind: 'video' | 'file';
  maxBytes: number;
  signal?: AbortSignal;
  /** From 0 to 1, never less than before. */
  onProgress?: (progress: number) => void;
}

type Stage = 'inspect_size' | 'open_local' | 'seal_stage_chunk' | 'upload_chunk';

/** While a chunk is on its way, the next one is sealed. */
export function createTransferUpload(ports: UploadPorts) {
  const { io, requests } = ports;
  const chunks = createTransferChunks(io);

  return async function upload(uri: string, options: UploadOptions): Promise<ChunkManifest> {
    const { kind, maxBytes } = options;
    const { signal, abort, unlink } = linkedController(options.signal);
    const report = risingProgress(options.onProgress, signal);
    const perf = startMediaTransferPerf(kind, 'send');
    const startedAt = performance.now();
    const staged = new Set<SealedChunk>();
    let stage: Stage = 'inspect_size';
    let input: Awaited<ReturnType<typeof io.openTransferInput>> | undefined;
    let sending: NetworkStage<void> | undefined;

    async function inspectSize(): Promise<number> {
      const check = await ports.checkLocalMediaSize(uri, maxBytes);
      assertTransferActive(signal);
      const isFit = check.ok && Number.isSafeInteger(check.size) && check.size >= 0;
      if (isFit && (check.size > 0 || kind === 'file')) return check.size;
      throw wrongSize('Media size unavailable or over limit');
    }

    async function open(size: number) {
      stage = 'open_local';
      input = await io.openTransferInput(uri);
      assertTransferActive(signal);
      if (input.handle.size !== size) throw wrongSize('Media source size changed');
      return input.handle;
    }

    async function send({ file, ref }: SealedChunk, offset: number, size: number): Promise<void> {
      const begunAt = performance.now();
      sending = startTransferNetwork(
        'upload_chunk',
        async (onBegun) => {
          const url = await ports.presignMedia(mediaKey(ref.sha256), 'put');
          assertTransferActive(signal);
          const uploaded = requests.uploadTransferFile(
            url,
            file,
            (done) => report(size ? (offset + ref.size * done) / size : done),
            signal,
          );
          onBegun();
          await uploaded;
          perf.mark('upload_chunk', begunAt, ref.size, offset / MEDIA_CHUNK_BYTES + 1);
        },
        signal,
      );
    }

    async function run(): Promise<ChunkManifest> {
      const size = await inspectSize();
      const source = await open(size);
      const wholeChunk = Math.min(MEDIA_CHUNK_BYTES, size) + SEAL_BYTES;

      async function seal(offset: number): Promise<SealedChunk> {
        assertTransferActive(signal);
        stage = 'seal_stage_chunk';
        const begunAt = performance.now();
        // One that is being sent, and this one.
        io.assertTransferSpace(2 * wholeChunk + TRANSFER_STORAGE_RESERVE_BYTES, stage);
        const length = Math.min(MEDIA_CHUNK_BYTES, size - offset);
        const index = offset / MEDIA_CHUNK_BYTES + 1;
        const chunk = await chunks.sealTransferChunk(source, length, perf, index);
        staged.add(chunk);
        perf.mark(stage, begunAt, length, index);
        return chunk;
      }

      const refs: FrameMediaRef[] = [];
      let next: SealedChunk | undefined = await seal(0);
      for (let offset = 0; next; offset += MEDIA_CHUNK_BYTES) {
        const chunk: SealedChunk = next;
        next = undefined;
      }
      return { version: 2, size, chunkSize: MEDIA_CHUNK_BYTES, refs };
    }
  };
}
