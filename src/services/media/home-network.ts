import { parseUrl } from '@/lib/linkify';

/** Endings of names that are only known within a home or a company. */
const PRIVATE_ENDING = /\.(local|localhost|localdomain|lan|home|internal|intranet|corp|arpa)$/;
/** The ending of a public name: letters of any language, or the "xn--…" that stands for them. */
const PUBLIC_ENDING = /\.([a-z][a-z\d-]*|[\p{L}\p{M}]+)$/u;
/** This device, private networks, those of internet providers and VPNs, and groups of devices. */
const PRIVATE_NUMBER =
  /^(0|10|127|169\.254|192\.168|172\.(1[6-9]|2\d|3[01])|100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])|198\.1[89]|2(2[4-9]|[345]\d))\./;

/**
 * Returns the address to ask when a page at `from` leads to `to`, or null if nobody may be asked. A
 * page from elsewhere must not lead into the user's own network, for example to the router: other
 * people would get the answer, which only the user can reach.
 *
 * A device at home can have a public name, too: its maker's, like "fritz.box", or one that a
 * stranger has pointed at it. It can't prove that the name is its own, so HTTPS keeps it out.
 */
export function addressBehind(from: string, to: string): string | null {
  if (isAtHome(from)) return to;
  return isAtHome(to) ? null : to.replace(/^http:/, 'https:');
}

/**
 * True for everything that isn't clearly public. `parseUrl` has already rewritten the unusual
 * spellings of numbers, such as "http://2130706433".
 */
function isAtHome(url: string): boolean {
  const host = (parseUrl(url)?.hostname ?? '').normalize('NFKC').toLowerCase().replace(/\.+$/, '');
  if (/^\d+(\.\d+){3}$/.test(host)) return PRIVATE_NUMBER.test(host);
  // All public addresses of IPv6 begin with 2 or 3.
  if (host.startsWith('[')) return !/^\[[23][\da-f]{3}:/.test(host);
  return !PUBLIC_ENDING.test(host) || PRIVATE_ENDING.test(host);
}
