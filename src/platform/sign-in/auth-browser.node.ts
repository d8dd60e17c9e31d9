import type * as Phones from './auth-browser';

const MAX_PAGES = 10;

let person: string | null = null;

/**
 * Sets who signs in from now on, on the sign-in pages of `localnet`. `null` simulates a user who
 * closes the page.
 */
export function signInAs(address: string | null): void {
  person = address;
}

/**
 * Enters the e-mail address from `signInAs` on the sign-in page, and follows the redirects until
 * one leads to `returnUrl`.
 */
export const openAuthBrowser: typeof Phones.openAuthBrowser = async (url, returnUrl) => {
  if (person === null) return { type: 'dismiss' };

  const body = new URLSearchParams({ address: person });
  let page = await fetch(url, { method: 'POST', body, redirect: 'manual' });
  for (let pages = 1; pages < MAX_PAGES; pages += 1) {
    const next = page.headers.get('location');
    if (!next) break;
    const address = new URL(next, page.url).href;
    if (address.startsWith(returnUrl)) return { type: 'success', url: address };
    page = await fetch(address, { redirect: 'manual' });
  }
  throw new Error(`The sign-in ended at ${page.url} with status ${page.status}`);
};

export const completePendingSignIn: typeof Phones.completePendingSignIn = () => false;
