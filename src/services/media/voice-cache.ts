import { bodyOf, type Did } from '@/lib/did';
import { fileSystem } from '@/platform/storage/file-system';
import type { MediaItem } from '@/services/chat/codecs/media-items';
import { cachedCopy } from './media-folders';

// This module names the files in which decrypted voice notes are kept, both received and sent ones.

const EXTENSIONS = new Map([
  ['audio/aac', '.aac'],
  ['audio/mpeg', '.mp3'],
  ['audio/wav', '.wav'],
  ['audio/x-wav', '.wav'],
]);

/** The file extension, by which players choose the format. */
export const voiceExtFromMime = (mime = ''): string => EXTENSIONS.get(mime.toLowerCase()) ?? '.m4a';

/** Checks a digest from a received message, because the sender could have put any text there. */
export const isDigest = (sha256: string): boolean => /^[0-9a-f]{64}$/i.test(sha256);

export const voiceNoteFolder = (owner: Did): string =>
  cachedCopy('voice-notes-v1', `${bodyOf(owner)}/`);

export const voiceNoteFile = (owner: Did, sha256: string, mime?: string): string =>
  `${voiceNoteFolder(owner)}mvoi-${sha256.slice(0, 24)}${voiceExtFromMime(mime)}`;

/** Moves a sent voice note to the cache. */
export function cacheSentVoiceNote(owner: Did, sha256: string, mime: string, source: string) {
  const file = voiceNoteFile(owner, sha256, mime);
  fileSystem.makeFolder(voiceNoteFolder(owner));
  fileSystem.move(source, file);
  return file;
}

export function removeVoiceNote(owner: Did, { ref, mime }: MediaItem): void {
  if (ref && isDigest(ref.sha256)) fileSystem.remove(voiceNoteFile(owner, ref.sha256, mime));
}
