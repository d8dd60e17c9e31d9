const SYNTAX = /[\\^$.*+?()[\]{}|/]/g;

/** Splits a text around the first occurrence of the keyword, ignoring case. */
export function splitHighlight(
  text: string,
  keyword: string,
): { before: string; match: string; after: string } | null {
  const wanted = keyword.trim().replace(SYNTAX, String.raw`\$&`);
  // Converting to lower case isn't used here: it can change the text's length, and so the position
  // of the match.
  const found = wanted && new RegExp(wanted, 'iu').exec(text);
  if (!found) return null;

  const end = found.index + found[0].length;
  return { before: text.slice(0, found.index), match: found[0], after: text.slice(end) };
}
