import { fileBlob, fileSystem } from './file-system.web';
import type * as Phones from './viewable-address';

const MOST_KEPT = 200;
const kept = new Map<string, { address: string; modifiedAt: number }>();

/**
 * Pictures are drawn again and again, so their addresses are kept. What was drawn longest ago goes
 * first: browsers fetch a picture only when it comes near.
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

  // An address holds the bytes of a file that is deleted meanwhile.
  for (const other of [...kept.keys()]) if (!fileSystem.info(other)) forget(other);
  const address = URL.createObjectURL(fileBlob(uri));
  if (known) forget(uri);
  kept.set(uri, { address, modifiedAt: file.modifiedAt });
  const [oldest] = kept.keys();
  if (oldest && kept.size > MOST_KEPT) forget(oldest);
  return address;
};

/** Of all files in a folder. */
export function forgetAddresses(folder: string): void {
  for (const uri of [...kept.keys()]) if (uri.startsWith(folder)) forget(uri);
}

function forget(uri: string): void {
  const entry = kept.get(uri);
  if (entry) URL.revokeObjectURL(entry.address);
  kept.delete(uri);
}
