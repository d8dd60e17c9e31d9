import wasm from '@extend-ai/react-docx/docx_wasm_bg.wasm';
import { initWasm, wasmPackageToArrayBuffer, wasmParseDocx } from '@extend-ai/react-docx/parser';
import { u16, u32, view } from '@/components/file-preview/office-engine/common';
import { openCompoundFile } from '@/components/file-preview/office-engine/compound-file';

const SECOND_TABLE = 0x200;
const LISTS_POSITION_AT = 738;
const LISTS_LENGTH_AT = 742;

/** Converts a Word 97 to 2003 file into a .docx package. */
export async function convertLegacyToOoxml(bytes: Uint8Array) {
  await initWasm(wasm);
  const parts = await wasmParseDocx(withListLevels(bytes));
  return new Uint8Array(await wasmPackageToArrayBuffer(parts));
}

/**
 * Extends the stated length of the list data. Word doesn't count the levels of lists in it,
 * although they follow directly. The parser would skip them, and lists would lose their numbers and
 * bullets.
 */
function withListLevels(bytes: Uint8Array) {
  const file = openCompoundFile(bytes);
  const main = file.read('WordDocument');
  if (u32(main, LISTS_LENGTH_AT) === 0) return bytes;
  const table = file.read(u16(main, 10) & SECOND_TABLE ? '1Table' : '0Table');
  view(main).setUint32(LISTS_LENGTH_AT, table.length - u32(main, LISTS_POSITION_AT), true);
  file.write('WordDocument', main);
  return file.bytes;
}
