import type { Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { fileSystem } from '@/platform/storage/file-system';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { openLargeMedia } from '@/services/crypto/media';
import { b64ToBytes } from '@/services/store/bytes';
import { whileCopied } from './copies-under-way';
import { checkMediaSize } from './media-size';
import { mediaKey, presignMedia } from './objects/media-gateway';
import { downloadCiphertext } from './objects/media-io';
import { isComplete } from './place-file';
import { SEAL_BYTES } from './transfer/transfer-storage';
import { isDigest, voiceNoteFile, voiceNoteFolder } from './voice-cache';

interface VoicePlaybackPorts {
  presign(sha256: string): Promise<string>;
  download(url: string, expectedBytes: number): Promise<Uint8Array>;
}

/** Downloads and decrypts voice notes. */
export function createVoicePlayback({ presign, download }: VoicePlaybackPorts) {
  return {
    /**
     * Returns a file with the decrypted voice note, and downloads it if necessary. Returns null if
     * the note was never uploaded or is no longer wanted.
     */
    async prepareVoicePlaybackUri(
      owner: Did,
      note: FrameMediaRef,
      mime: string,
      isCurrent: () => boolean,
    ): Promise<string | null> {
      const { sha256, ck, nonce, size } = note;
      if (!sha256) return null;
      if (!checkMediaSize(size).ok) throw new CodedError('MEDIA_TOO_LARGE');
      const file = voiceNoteFile(owner, sha256, mime);
      // The size is checked because a file that was written only in part is shorter.
      if (isDigest(sha256) && isComplete(file, size)) return file;
      const fetchNote = async (): Promise<string | null> => {
        const url = await presign(sha256);
        if (!isCurrent()) return null;
        const ciphertext = await download(url, size + SEAL_BYTES);
        if (!isCurrent()) return null;
        const ref = { sha256, ck: b64ToBytes(ck), nonce: b64ToBytes(nonce), size };
        // Fails if `sha256` isn't the digest of `ciphertext`. So the sender can't have put a path
        // into `sha256`, which is part of the file's name.
        const sound = await openLargeMedia(ciphertext, ref, { consume: true });

        fileSystem.makeFolder(voiceNoteFolder(owner));
        await fileSystem.writeAsync(file, sound);
        return isCurrent() ? file : null;
      };
      return whileCopied(owner, note, fetchNote());
    },
  };
}

export const { prepareVoicePlaybackUri } = createVoicePlayback({
  presign: (sha256) => presignMedia(mediaKey(sha256), 'get'),
  download: downloadCiphertext,
});
