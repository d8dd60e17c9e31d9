/**
 * Whether a text that isn't UTF-8 is probably Chinese, Russian or similar. In these, bytes beyond
 * ASCII come in groups. In Western European texts most of them stand alone.
 */
export function isPaired(bytes: Uint8Array): boolean {
  let balance = 0;
  for (let at = 0; at < bytes.length; at++) {
    if ((bytes[at] ?? 0) < 0x80) continue;
    balance += (bytes[at - 1] ?? 0) >= 0x80 || (bytes[at + 1] ?? 0) >= 0x80 ? 1 : -1;
  }
  return balance >= 0;
}
