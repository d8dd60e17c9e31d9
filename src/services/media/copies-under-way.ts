import { bodyOf, type Did } from '@/lib/did';
import { mediaItemRefs } from '@/services/chat/codecs/media-items';
import type { FileReference } from './cache-keys';

/** Decrypted copies that are being made, by identity and the first object that each is made from. */
const making = new Map<string, Set<Promise<unknown>>>();

/** Whoever deletes a message has to know of a copy that is about to come. */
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

/** Null when nobody makes one. Otherwise it resolves when all of them are there, or have failed. */
export function copyUnderWay(owner: Did, media: FileReference): Promise<unknown> | null {
  const copies = making.get(keyOf(owner, media));
  return copies ? Promise.allSettled(copies) : null;
}

function keyOf(owner: Did, media: FileReference): string {
  const ref = 'mime' in media ? mediaItemRefs(media)[0] : media;
  return `${bodyOf(owner)}/${ref?.sha256}`;
}
