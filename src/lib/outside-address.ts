/** The router takes quadratic time to read an address: 43 s for 40,000 letters. No page needs more. */
const MOST_LETTERS = 8000;

/**
 * Prepares an address from outside for the router. Returns "" if it is too long, and leaves out
 * parameters such as "toString": the router puts them into an object, and would fail to compare it.
 */
export function outsideAddress(address: string): string {
  if (address.length > MOST_LETTERS) return '';
  return address.replace(/\?[^#]*/, (query) => {
    const parts = query.slice(1).split('&');
    const harmless = parts.filter((part) => !(nameOf(part) in Object.prototype));
    return harmless.length === parts.length ? query : `?${harmless.join('&')}`;
  });
}

const nameOf = (part: string): string => [...new URLSearchParams(part).keys()][0] ?? '';
