/**
 * If the user closes the page before this is written, a browser asks them to confirm. Phones let an
 * app finish its work.
 */
export function keepPageFor(_write: Promise<unknown>): void {}
