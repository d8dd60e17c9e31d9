/** Writes the characters of GBK, which phones need for the names in older archives. */
import { writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const FILE = fileURLToPath(new URL('../src/platform/storage/gbk-codes', import.meta.url));

const decoder = new TextDecoder('gbk');
const codes: string[] = [];
for (let lead = 0x81; lead < 0xff; lead++) {
  for (let trail = 0x40; trail < 0xff; trail++) {
    // Where there is no character, the second byte may stand for itself.
    const text = decoder.decode(Uint8Array.of(lead, trail));
    codes.push(text.length === 1 ? text : '\ufffd');
  }
}
writeFileSync(`${FILE}.js`, `export default ${JSON.stringify(codes.join(''))};\n`);
writeFileSync(`${FILE}.d.ts`, 'declare const codes: string;\nexport default codes;\n');
