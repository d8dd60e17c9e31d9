import type { FileHandle } from '@/platform/storage/file-system';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { openLargeMedia, sealLargeMedia } from '@/services/crypto/media';
import { ServiceError } from '@/services/http/service-error';
import { b64ToBytes, bytesToB64 } from '@/services/store/bytes';
import type { transferIo } from './transfer-io';
import type { TransferPerf } from './transfer-perf';
import { SEAL_BYTES } from './transfer-storage';

export interface SealedChunk {
  /** The temporary file with the encrypted chunk. */
  file: string;
  ref: FrameMediaRef;
}

/**
 * Encrypts and decrypts the chunks of a file. Each chunk has its own key and is checked separately.
 */
export function createTransferChunks(io: typeof transferIo) {
  return {
    async sealTransferChunk(
      source: FileHandle,
      length: number,
      perf: TransferPerf,
      chunkIndex: number,
    ): Promise<SealedChunk> {
      const plaintext = await perf.measure('read_plain_chunk', length, chunkIndex, async () => {
        const bytes = await source.readAsync(length);
        if (bytes.length === length) return bytes;
        throw new ServiceError('ERR_VIDEO_SIZE', 'video 源文件读取不完整');
      });
      const { ciphertext, ref } = await perf.measure('seal_media_chunk', length, chunkIndex, () =>
        sealLargeMedia(plaintext, { consume: true }),
      );
      const { length: sealedBytes } = ciphertext;
      const file = await perf.measure('write_cipher_chunk', sealedBytes, chunkIndex, () =>
        io.stageTransferBytes(ciphertext),
      );
      const { ck, nonce, sha256, size } = ref;
      return { file, ref: { ck: bytesToB64(ck), nonce: bytesToB64(nonce), sha256, size } };
    },

    async appendTransferChunk(
      file: string,
      { ck, nonce, sha256, size }: FrameMediaRef,
      output: { file: string; handle: FileHandle },
      perf: TransferPerf,
      chunkIndex: number,
    ): Promise<void> {
      const sealedBytes = size + SEAL_BYTES;
      const ciphertext = await perf.measure('read_cipher_chunk', sealedBytes, chunkIndex, () =>
        io.readTransferBytes(file, sealedBytes),
      );
      const ref = { ck: b64ToBytes(ck), nonce: b64ToBytes(nonce), sha256, size };
      const plaintext = await perf.measure('open_media_chunk', sealedBytes, chunkIndex, () =>
        openLargeMedia(ciphertext, ref, { consume: true }),
      );
      if (plaintext.length !== size) {
        throw new ServiceError('ERR_VIDEO_SIZE', 'video 解密大小与清单不符');
      }
      await perf.measure('write_plain_chunk', size, chunkIndex, () => append(output, plaintext));
    },
  };

  /**
   * Adds decrypted bytes to the end of the file. Checks first that the file still exists, because
   * phones report no error when the app writes to a deleted one.
   */
  async function append(
    { file, handle }: { file: string; handle: FileHandle },
    bytes: Uint8Array,
  ): Promise<void> {
    const merged = handle.size;
    if (!Number.isSafeInteger(merged) || merged < 0) {
      throw new ServiceError('ERR_VIDEO_SIZE', 'video 合并后大小不符');
    }
    const message = 'video merged size does not match expected bytes';
    io.assertTransferFile(file, merged, 'write_plain_chunk', message);
    handle.offset = merged;
    await handle.writeAsync(bytes);
  }
}
