/** The router takes quadratic time to read an address: 43 s for 40,000 letters. No page needs more. */
const MOST_LETTERS = 8000;
/** Pages that turn on the camera as soon as they open. Only the user's tap in the app leads there. */
const WITH_CAMERA = /(?:^|\/)(?:contact-scan|scan-camera)\/*$/i;
/**
 * Parameters that pages show or send as texts. Only the app itself may set them, or the author of a
 * link would speak in its name.
 */
const OWN_TEXTS: ReadonlySet<string> = new Set(['notice', 'email', 'dlSrc', 'name', 'cardName']);

/**
 * Prepares an address from outside for the router. Returns "" if it is too long or would turn on
 * the camera. Leaves out the app's own texts, and parameters such as "toString": the router puts
 * them into an object, and would fail to compare it.
 */
export function outsideAddress(address: string): string {
  if (address.length > MOST_LETTERS || WITH_CAMERA.test(pathOf(address))) return '';
  return address.replace(/\?[^#]*/, (query) => {
    const parts = query.slice(1).split('&');
    const harmless = parts.filter((part) => isHarmless(nameOf(part)));
    return harmless.length === parts.length ? query : `?${harmless.join('&')}`;
  });
}

const isHarmless = (name: string): boolean => !OWN_TEXTS.has(name) && !(name in Object.prototype);

const pathOf = (address: string): string =>
  address
    .replace(/[?#].*$/s, '')
    .replace(/%([0-9a-f]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)));

const nameOf = (part: string): string => [...new URLSearchParams(part).keys()][0] ?? '';
