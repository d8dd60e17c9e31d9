import JSZip from 'jszip';
import { beginsAsMarkup, openZip } from './unpacked-size';

/**
 * The parts that an Excel workbook needs. Other files in the zip could make the library read it as
 * a file of another program.
 */
const NEEDED = /^(?!.*(?:meta-inf|objectdata)).*\.(?:xml|rels)$/i;

const LINKS = /<(?:\w+:)?hyperlink\b[^<>]*>/g;

/**
 * Removes from a workbook what the preview doesn't show, such as pictures and links. One link can
 * cover all cells of a sheet, and the library that reads the workbook would create every one of
 * these cells. Older formats are returned unchanged.
 */
export async function neededParts(workbook: Uint8Array): Promise<Uint8Array> {
  const packed = await openZip(workbook);
  if (!packed) return workbook;
  const needed = new JSZip();
  for (const part of packed.file(NEEDED)) {
    const text = await part.async('binarystring');
    // Files that don't start like XML are left out. The library that reads the workbook would parse
    // them, but `limitUnpackedSize` hasn't counted their tags, so they could fill the memory.
    if (!beginsAsMarkup(text.charCodeAt(0))) continue;
    // A space takes the link's place, because the text around a removed link could otherwise form a
    // new one.
    needed.file(part.name, text.replace(LINKS, ' '), { binary: true });
  }
  return needed.generateAsync({ type: 'uint8array' });
}
