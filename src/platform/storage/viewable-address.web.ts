import { contentOf, fileBlob, fileSystem } from './file-system.web';
import type * as Phones from './viewable-address';

const MOST_KEPT = 200;
/**
 * Fewer are kept of pictures that were drawn before they were stored. Such an address keeps all of
 * their bytes in memory, and the next one doesn't.
 */
const MOST_IN_MEMORY = 20;

/**
 * Saved pictures get their ending from this type. Without one, a double click wouldn't open them. It
 * also fits other kinds than JPEG, because browsers and viewers look at the content. None of them
 * runs the file as a page of the app.
 */
const PICTURE_TYPE = 'image/jpeg';

const kept = new Map<string, { address: string; modifiedAt: number; content: Blob }>();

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
  const address = URL.createObjectURL(fileBlob(uri).slice(0, file.size, PICTURE_TYPE));
  if (known) forget(uri);
  kept.set(uri, { address, modifiedAt: file.modifiedAt, content: contentOf(uri) });
  forgetOldest();
  return address;
};

export function forgetAddresses(folder: string): void {
  for (const uri of [...kept.keys()]) if (uri.startsWith(folder)) forget(uri);
}

function forgetOldest(): void {
  // What is on the page keeps its address, because the browser may load it only when the user
  // scrolls to it, and again when the user comes back to its screen.
  const onPage = new Set(Array.from(document.images, ({ src }) => src));
  const newestFirst = [...kept].reverse();
  newestFirst.forEach(([uri, { address, content }], index) => {
    const most = content === contentOf(uri) ? MOST_KEPT : MOST_IN_MEMORY;
    if (index >= most && !onPage.has(address)) forget(uri);
  });
}

function forget(uri: string): void {
  const entry = kept.get(uri);
  if (entry) URL.revokeObjectURL(entry.address);
  kept.delete(uri);
}
