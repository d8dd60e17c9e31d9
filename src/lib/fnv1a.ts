/** FNV-1a, 32 bits, over UTF-16 code units. For ASCII texts the same as over their bytes. */
export function fnv1aUtf16(text: string): number {
  let hash = 0x811c9dc5;
  for (let i = 0; i < text.length; i++) {
    hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193);
  }
  return hash >>> 0;
}
