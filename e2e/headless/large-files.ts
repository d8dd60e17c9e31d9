import { NOBODY } from '@/lib/received-values';
import { fileSystem } from '@/platform/storage/file-system';
import { mediaFrameItems, parseMedia } from '@/services/chat/codecs/media-frame';
import { MEDIA_CHUNK_BYTES } from '@/services/chat/codecs/media-limits';
import { openMedia, sealMedia } from '@/services/crypto/media';
import { receiveFile } from '@/services/file-preview/file-transfer';
import { mediaKey, presignMedia } from '@/services/media/objects/media-gateway';
import { currentIdentity } from '@/state/accounts';
import * as chats from '@/state/chats';
import { conversationOf, talk } from './chats.ts';

// Benchmarks measure the commands in this file, so they do only what a transfer needs.

/** Creates a file of this size and returns its address. */
export function makeLargeFile(size: number): string {
  const uri = `${fileSystem.documentFolder}large.bin`;
  const file = fileSystem.open(uri, 'write');
  for (let at = 0; at < size; at += MEDIA_CHUNK_BYTES) {
    file.write(new Uint8Array(Math.min(MEDIA_CHUNK_BYTES, size - at)));
  }
  file.close();
  return uri;
}

export const sendLargeFile = (peer: string, uri: string, name: string) =>
  chats.sendMediaMessage(conversationOf(peer), uri, 'application/octet-stream', 0, 0, {
    ...{ kind: 'file', name },
  });

/** Waits for the file with this name, and downloads it to this phone. */
export async function receiveLargeFile(peer: string, name: string): Promise<void> {
  const frame = await new Promise<ReturnType<typeof parseMedia>>((resolve) => {
    const look = () => {
      const frames = talk(peer).map(({ text }) => parseMedia(text));
      const found = frames.find((entry) => entry?.name === name);
      if (!found) return;
      end();
      resolve(found);
    };
    const end = chats.subscribeConversations(look);
    look();
  });
  const [item] = frame ? mediaFrameItems(frame) : [];
  if (item) await receiveFile(currentIdentity() ?? NOBODY, item);
}

/** Does only what every transfer needs: encrypting, hashing, a plain PUT and GET, decrypting. */
export async function transferBarely(size: number): Promise<void> {
  for (let at = 0; at < size; at += MEDIA_CHUNK_BYTES) {
    const plaintext = new Uint8Array(Math.min(MEDIA_CHUNK_BYTES, size - at));
    const { ciphertext, ref } = sealMedia(plaintext);
    const key = mediaKey(ref.sha256);
    const body = ciphertext as Uint8Array<ArrayBuffer>;
    await (await fetch(await presignMedia(key, 'put'), { method: 'PUT', body })).arrayBuffer();
    const answer = await fetch(await presignMedia(key, 'get'));
    openMedia(new Uint8Array(await answer.arrayBuffer()), ref);
  }
}

/** The highest memory use of the phone's process so far, in bytes. */
export const peakMemory = (): number => process.resourceUsage().maxRSS * 1024;
