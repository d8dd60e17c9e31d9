import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { sealLargeMedia } from '@/services/crypto/media';
import { startTransferNetwork } from '@/services/media/transfer/transfer-network';
import { bytesToB64 } from '@/services/store/bytes';
import { mediaKey, presignMedia } from './media-gateway';
import { type ObjectOptions, uploadCiphertext } from './media-io';

/** Encrypts and uploads bytes as one object. Only the returned reference can decrypt it. */
export async function uploadSealed(
  bytes: Uint8Array,
  options: ObjectOptions = {},
): Promise<FrameMediaRef> {
  const { ciphertext, ref } = await sealLargeMedia(bytes);
  const { ck, nonce, sha256, size } = ref;
  const { signal = new AbortController().signal } = options;
  const work = async () =>
    uploadCiphertext(await presignMedia(mediaKey(sha256), 'put'), ciphertext, options);
  await startTransferNetwork('upload_object', work, signal).result;
  return { ck: bytesToB64(ck), nonce: bytesToB64(nonce), sha256, size };
}
