/**
 * Whether a text that isn't in UTF-8 is Chinese, Russian or the like, where letters beyond ASCII
 * stand together. Among Western ones, most stand alone.
 */
export function isPaired(bytes: Uint8Array): boolean {
  let balance = 0;
  for (let at = 0; at < bytes.length; at++) {
    if ((bytes[at] ?? 0) < 0x80) continue;
    balance += (bytes[at - 1] ?? 0) >= 0x80 || (bytes[at + 1] ?? 0) >= 0x80 ? 1 : -1;
  }
  return balance >= 0;
}
