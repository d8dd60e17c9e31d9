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

test('a document is refused for too many tags, too', async () => {
  const bytes = await new JSZip()
    .file('a', '<p></p>'.repeat(1000))
    .generateAsync({ type: 'uint8array' });
  await limitUnpackedSize(bytes, { maxTags: 1000 });
  await expect(limitUnpackedSize(bytes, { maxTags: 999 })).rejects.toThrow('too large');
});
