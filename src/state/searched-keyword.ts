/**
 * Hands what was searched for to the page with the hits of one conversation. These are words from its
 * messages: in an address they would get into the browser's history and to the web server.
 */
let searched = { convId: '', keyword: '' };

export function putSearchedKeyword(convId: string, keyword: string): void {
  searched = { convId, keyword };
}

/** Empty once the page was loaded again. */
export const searchedKeyword = (convId: string): string =>
  searched.convId === convId ? searched.keyword : '';
