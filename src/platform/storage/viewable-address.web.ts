import { fileBlob, fileSystem } from './file-system.web';
import type * as Phones from './viewable-address';

const MOST_KEPT = 200;
const kept = new Map<string, { address: string; modifiedAt: number }>();

/**
 * Returns the address under which the page can show a picture's file. Up to 200 are kept, because
 * the same pictures are drawn again and again.
 */
export const viewableAddress: typeof Phones.viewableAddress = (uri) => {
  const file = uri.startsWith('file:') ? fileSystem.info(uri) : null;
  if (!file) return uri;

  const known = kept.get(uri);
  if (known?.modifiedAt === file.modifiedAt) {
    kept.delete(uri);
    kept.set(uri, known);
    return known.address;
  }

  // An address keeps a file's bytes in memory, even after the file was deleted.
  for (const other of [...kept.keys()]) if (!fileSystem.info(other)) forget(other);
  const address = URL.createObjectURL(fileBlob(uri));
  if (known) forget(uri);
  kept.set(uri, { address, modifiedAt: file.modifiedAt });
  const [oldest] = kept.keys();
  if (oldest && kept.size > MOST_KEPT) forget(oldest);
  return address;
};

export function forgetAddresses(folder: string): void {
  for (const uri of [...kept.keys()]) if (uri.startsWith(folder)) forget(uri);
}

function forget(uri: string): void {
  const entry = kept.get(uri);
  if (entry) URL.revokeObjectURL(entry.address);
  kept.delete(uri);
}
