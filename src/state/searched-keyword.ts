/**
 * The words that the user searched for, for the page that shows the hits of one conversation. They
 * may come from private messages, so they must not be in the page's address: it gets into the
 * browser's history and to the web server.
 */
let searched = { convId: '', keyword: '' };

export function putSearchedKeyword(convId: string, keyword: string): void {
  searched = { convId, keyword };
}

/**
 * Returns the words that were searched for in this conversation. Empty after the page was reloaded.
 */
export const searchedKeyword = (convId: string): string =>
  searched.convId === convId ? searched.keyword : '';
