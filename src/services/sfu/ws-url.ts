/** The address of a server's media endpoint in its one spelling: without "/rtc" and slashes at the end. */
export const normalizeWsUrl = (url: string): string =>
  url.replace(/(?<!\/)\/+$/, '').replace(/\/rtc$/, '');

/** Where the same server answers requests. */
export const apiUrlFromWs = (url: string): string =>
  `${normalizeWsUrl(url).replace(/^ws/, 'http')}/sfu/v1`;
