/**
 * Marks texts that are stored as JSON. Texts with a U+0000 need that, because some SQL drivers cut
 * them off there, and so do texts that begin with this mark.
 */
const MARK = '\u0001';

export const encodeBody = (text: string): string =>
  text.includes('\0') || text.startsWith(MARK) ? MARK + JSON.stringify(text) : text;

export function decodeBody(stored: string | null | undefined): string {
  if (!stored?.startsWith(MARK)) return stored ?? '';
  try {
    const text: unknown = JSON.parse(stored.slice(MARK.length));
    return typeof text === 'string' ? text : '';
  } catch {
    return '';
  }
}
