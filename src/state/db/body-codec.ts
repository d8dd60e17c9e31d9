/**
 * Some SQL drivers cut a text at U+0000, so texts that hold one are stored as JSON behind this
 * mark. So are those that begin with the mark itself.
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
