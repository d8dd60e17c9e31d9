import { parseUrl } from '@/lib/linkify';

/** Endings of names that are only known within a home or a company. */
const PRIVATE_ENDING = /\.(local|localhost|localdomain|lan|home|internal|intranet|corp|arpa)$/;
/** The ending of a public name: letters of any language, or the "xn--…" that stands for them. */
const PUBLIC_ENDING = /\.([a-z][a-z\d-]*|[\p{L}\p{M}]+)$/u;
/** This device, private networks, those of internet providers and VPNs, and groups of devices. */
const PRIVATE_NUMBER =
  /^(0|10|127|169\.254|192\.168|172\.(1[6-9]|2\d|3[01])|100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])|198\.1[89]|2(2[4-9]|[345]\d))\./;

/**
 * Whether a page leads from elsewhere to an address in the user's own network, such as the router.
 * Other people would get the answer, which only the user can reach.
 */
export const leadsHome = (from: string, to: string): boolean => !isAtHome(from) && isAtHome(to);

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
