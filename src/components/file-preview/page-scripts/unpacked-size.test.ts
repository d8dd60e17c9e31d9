import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { limitUnpackedSize } from './unpacked-size';

test('a document is refused for what it holds, not for what it states', async () => {
  const zip = new JSZip().file('a', '0'.repeat(1_000_000));
  const bytes = await zip.generateAsync({ type: 'uint8array', compression: 'DEFLATE' });
  const view = new DataView(bytes.buffer, bytes.byteOffset);
  const directory = view.getUint32(bytes.length - 6, true);
  await limitUnpackedSize(bytes, { maxBytes: 1_000_000 });
  view.setUint32(directory + 24, 10, true);
  await expect(limitUnpackedSize(bytes, { maxBytes: 999_999 })).rejects.toThrow('too large');
  await limitUnpackedSize(new TextEncoder().encode('an older format'), { maxBytes: 0 });
});

test('a zip file is refused if its size cannot be measured', async () => {
  const bytes = await new JSZip().file('a', 'text').generateAsync({ type: 'uint8array' });
  await limitUnpackedSize(bytes);
  const view = new DataView(bytes.buffer, bytes.byteOffset);
  const directory = view.getUint32(bytes.length - 6, true);
  // Marks the file as encrypted. JSZip rejects that, but the spreadsheet library doesn't notice.
  view.setUint16(directory + 8, 1, true);
  await expect(limitUnpackedSize(bytes)).rejects.toThrow('ncrypted');
});

test('a document is refused for too many tags, too', async () => {
  const bytes = await new JSZip()
    .file('a', '<p></p>'.repeat(1000))
    .generateAsync({ type: 'uint8array' });
  await limitUnpackedSize(bytes, { maxTags: 1000 });
  await expect(limitUnpackedSize(bytes, { maxTags: 999 })).rejects.toThrow('too large');
});
