import codes from './gbk-codes';

const FIRST_LEAD = 0x81;
const FIRST_TRAIL = 0x40;
const TRAILS = 0xff - FIRST_TRAIL;

/** Decodes text in the encoding of older Chinese programs. Phones can decode only UTF-8. */
export function decodeGbk(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0; at < bytes.length; at++) {
    const byte = bytes[at] ?? 0;
    if (byte < FIRST_LEAD) {
      text += String.fromCharCode(byte);
    } else {
      at += 1;
      const trail = (bytes[at] ?? 0) - FIRST_TRAIL;
      text += (trail >= 0 && codes[(byte - FIRST_LEAD) * TRAILS + trail]) || '\ufffd';
    }
  }
  return text;
}
