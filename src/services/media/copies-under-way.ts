import { bodyOf, type Did } from '@/lib/did';
import { mediaItemRefs } from '@/services/chat/codecs/media-items';
import type { FileReference } from './cache-keys';

/** Decrypted copies that are being written, by identity and by the hash of the encrypted file. */
const making = new Map<string, Set<Promise<unknown>>>();

/**
 * Registers a copy while it is being written, so that deleting its message can wait for the file
 * and remove it.
 */
export function whileCopied<T>(owner: Did, media: FileReference, copy: Promise<T>): Promise<T> {
  const key = keyOf(owner, media);
  const copies = making.get(key) ?? new Set();
  making.set(key, copies.add(copy));
  const end = () => {
    copies.delete(copy);
    if (copies.size === 0) making.delete(key);
  };
  copy.then(end, end);
  return copy;
}

/**
 * Resolves when all copies of the file are written or have failed. Null if none is being written.
 */
export function copyUnderWay(owner: Did, media: FileReference): Promise<unknown> | null {
  const copies = making.get(keyOf(owner, media));
  return copies ? Promise.allSettled(copies) : null;
}

function keyOf(owner: Did, media: FileReference): string {
  const ref = 'mime' in media ? mediaItemRefs(media)[0] : media;
  return `${bodyOf(owner)}/${ref?.sha256}`;
}
