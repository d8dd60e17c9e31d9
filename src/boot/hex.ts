/**
 * Adds the functions that turn bytes into hexadecimal digits and back, which phones lack. Import this
 * first: `@noble/hashes` uses them if they are there when it loads. Its own take several times as
 * long on phones, and each text that arrives needs sixty conversions.
 */

const DIGITS = Array.from({ length: 256 }, (_, byte) => byte.toString(16).padStart(2, '0'));

Uint8Array.prototype.toHex ??= function toHex() {
  const { length } = this;
  let hex = '';
  for (let at = 0; at < length; at += 1) hex += DIGITS[this[at] ?? 0];
  return hex;
};

// Like a runtime's own function, this one must not be found among the bytes by "for … in".
Object.defineProperty(Uint8Array.prototype, 'toHex', { enumerable: false });

Uint8Array.fromHex ??= (hex) => {
  if (hex.length % 2 !== 0 || /[^\da-f]/i.test(hex)) throw new SyntaxError('No hexadecimal digits');
  const bytes = new Uint8Array(hex.length / 2);
  for (let at = 0; at < bytes.length; at += 1) {
    bytes[at] = Number.parseInt(hex.slice(2 * at, 2 * at + 2), 16);
  }
  return bytes;
};
