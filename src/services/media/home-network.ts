import { parseUrl } from '@/lib/linkify';

/**
 * Names that only a home or a company knows: those without a dot, and those with these endings. Of
 * ".arpa" only "home.arpa" is private: whoever has public IP addresses can get other names there.
 */
const PRIVATE_NAME =
  /^[\w-]+$|\.(local|localhost|localdomain|lan|home|internal|intranet|corp|home\.arpa)$/;
/** This device, private networks, those of internet providers and VPNs, and groups of devices. */
const PRIVATE_NUMBER =
  /^(0|10|127|169\.254|192\.168|172\.(1[6-9]|2\d|3[01])|100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])|198\.1[89]|2(2[4-9]|[345]\d))\.[\d.]+$/;
/** Public names end with letters of any language, or with the "xn--…" that stands for them. */
const PUBLIC_NAME = /\.([a-z][a-z\d-]*|[\p{L}\p{M}]+)$/u;
/** All addresses of IPv4, and the public ones of IPv6, which begin with 2 or 3. */
const PUBLIC_NUMBER = /^(\d+(\.\d+){3}$|\[[23][\da-f]{3}:)/;

/**
 * Returns the address to ask when a page at `from` leads to `to`, or null if nobody may be asked. A
 * page from elsewhere must not lead into the user's own network, for example to the router: other
 * people would get the answer, which only the user can reach.
 *
 * A device at home can have a public name, too: its maker's, like "fritz.box", or one that a
 * stranger has pointed at it. It can't prove that the name is its own, so HTTPS keeps it out.
 *
 * On phones a name can contain invisible characters, and so look neither private nor public. A page
 * with such a name counts as one from elsewhere, and no page may lead to such a name.
 */
export function addressBehind(from: string, to: string): string | null {
  if (isPrivate(hostOf(from))) return to;
  return isPublic(hostOf(to)) ? to.replace(/^http:/, 'https:') : null;
}

/**
 * `parseUrl` rewrites unusual spellings of numbers, such as "http://2130706433". On phones it knows
 * only plain digits, and takes "http://157239504②", a public address, for the name of a device.
 */
const hostOf = (url: string): string =>
  (parseUrl(url.normalize('NFKC'))?.hostname ?? '').replace(/\.+$/, '');

const isPrivate = (host: string): boolean => PRIVATE_NUMBER.test(host) || PRIVATE_NAME.test(host);

const isPublic = (host: string): boolean =>
  !isPrivate(host) && (PUBLIC_NUMBER.test(host) || PUBLIC_NAME.test(host));
