/** The canonical form of a media server's address: without "/rtc" and slashes at the end. */
export const normalizeWsUrl = (url: string): string =>
  url.replace(/(?<!\/)\/+$/, '').replace(/\/rtc$/, '');

/** The address of the same server's API. */
export const apiUrlFromWs = (url: string): string =>
  `${normalizeWsUrl(url).replace(/^ws/, 'http')}/sfu/v1`;
