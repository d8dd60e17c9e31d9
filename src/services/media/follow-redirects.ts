import { webAddress } from '@/lib/linkify';
import { addressBehind } from './home-network';

/** As many as browsers follow. */
const MOST_REDIRECTS = 20;

/**
 * Requests a web page or picture, but never follows it into the user's own network. Resolves to the
 * answer and the address that has given it, or to null if there is none.
 */
export async function followRedirects(
  request: typeof fetch,
  url: string,
  options: RequestInit,
): Promise<{ response: Response; address: string } | null> {
  let address = url;
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects += 1) {
    let response = await request(address, { ...options, redirect: 'manual' });
    // Browsers hide where a redirect leads, and have to follow it themselves. As the app was opened
    // by HTTPS, they refuse devices at home that can't prove their name.
    if (response.type === 'opaqueredirect') response = await request(address, options);
    const next = redirectOf(response, address);
    const reached = next ?? (response.url || address);
    const allowed = reached === address ? address : addressBehind(address, reached);
    if (!allowed) return null;
    if (!next) return response.ok ? { response, address: reached } : null;
    address = allowed;
  }
  return null;
}

function redirectOf({ status, headers }: Response, address: string): string | null {
  const next = status >= 300 && status < 400 && headers.get('location');
  return next ? webAddress(next, address) : null;
}
