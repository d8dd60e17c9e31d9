/**
 * Encodes bytes with an alphabet of 2^n characters. Each character stands for n bits, highest bits
 * first. Bits that the last character lacks are 0. No padding characters are added.
 */
export function encodeBits(bytes: Uint8Array, alphabet: string): string {
  const width = Math.log2(alphabet.length);
  let text = '';
  let bits = 0;
  let bitCount = 0;

  for (const byte of bytes) {
    bits = (bits << 8) | byte;
    bitCount += 8;
    while (bitCount >= width) {
      bitCount -= width;
      text += alphabet[bits >> bitCount];
      bits &= (1 << bitCount) - 1;
    }
  }
  return bitCount > 0 ? text + alphabet[bits << (width - bitCount)] : text;
}
