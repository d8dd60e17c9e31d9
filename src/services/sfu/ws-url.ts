/** The canonical form of a media server's address: without "/rtc" and slashes at the end. */
export const normalizeWsUrl = (url: string): string =>
  url.replace(/(?<!\/)\/+$/, '').replace(/\/rtc$/, '');

/** The API address of the media server that has this WebSocket address. */
export const apiUrlFromWs = (url: string): string =>
  `${normalizeWsUrl(url).replace(/^ws/, 'http')}/sfu/v1`;
