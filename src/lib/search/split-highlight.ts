const SYNTAX = /[\\^$.*+?()[\]{}|/]/g;

/** Cuts a text around the first place where the keyword stands, in whatever case. */
export function splitHighlight(
  text: string,
  keyword: string,
): { before: string; match: string; after: string } | null {
  const wanted = keyword.trim().replace(SYNTAX, String.raw`\$&`);
  // Lower-casing could change the length of the text, and so the place of the match.
  const found = wanted && new RegExp(wanted, 'iu').exec(text);
  if (!found) return null;

  const end = found.index + found[0].length;
  return { before: text.slice(0, found.index), match: found[0], after: text.slice(end) };
}
