import { isPaired } from '@/lib/paired-bytes';

/** The legacy encodings that Windows calls "ANSI", by language. */
const WRITINGS: [language: RegExp, writing: string][] = [
  [/^zh-(TW|HK|MO|Hant)/i, 'big5'],
  [/^ja/, 'shift_jis'],
  [/^ko/, 'euc-kr'],
  [/^ru/, 'windows-1251'],
  [/^ar/, 'windows-1256'],
  [/^th/, 'windows-874'],
];

/**
 * Decodes a text file, which doesn't state its encoding. Old files use the legacy encoding of their
 * country, so it is guessed from the user's `language`.
 */
export function decodeText(bytes: Uint8Array, language: string): string {
  const as = (writing: string) => new TextDecoder(writing).decode(bytes);
  const mark = (bytes[0] ?? 0) * 256 + (bytes[1] ?? 0);
  if (mark === 0xfffe) return as('utf-16le');
  if (mark === 0xfeff) return as('utf-16be');
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    const text = as('utf-8');
    if (isMostlySound(text)) return text;
    if (!isPaired(bytes)) return as(/^tr/.test(language) ? 'windows-1254' : 'windows-1252');
    return as(WRITINGS.find(([spoken]) => spoken.test(language))?.[1] ?? 'gbk');
  }
}

/**
 * Whether a text is UTF-8 with only a few damaged bytes. If it had another encoding, nearly all
 * letters beyond ASCII would be invalid.
 */
function isMostlySound(text: string): boolean {
  let balance = 0;
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (code > 0x7f) balance += code === 0xfffd ? -2 : 1;
  }
  return balance >= 0;
}
