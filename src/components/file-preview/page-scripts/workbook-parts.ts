import JSZip from 'jszip';
import { beginsAsMarkup } from './unpacked-size';

/** Whatever lies in a zip and is no such workbook, the library would read as one of another program. */
const NEEDED = /^(?!.*(?:meta-inf|objectdata)).*\.(?:xml|rels)$/i;

const LINKS = /<(?:\w+:)?hyperlink\b[^<>]*>/g;

/**
 * A workbook with only what its page shows. One link can cover all cells, and the library would make each
 * of them. Older formats come back as they are.
 */
export async function neededParts(workbook: Uint8Array): Promise<Uint8Array> {
  const packed = await JSZip.loadAsync(workbook).catch(() => undefined);
  if (!packed) return workbook;
  const needed = new JSZip();
  for (const part of packed.file(NEEDED)) {
    const text = await part.async('binarystring');
    // The tags of others weren't counted, and the library would find them all the same.
    if (!beginsAsMarkup(text.charCodeAt(0))) continue;
    // With nothing in its place, the rest could become another one.
    needed.file(part.name, text.replace(LINKS, ' '), { binary: true });
  }
  return needed.generateAsync({ type: 'uint8array' });
}
