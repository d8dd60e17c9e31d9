/**
 * Makes a browser ask for confirmation if the user closes the page before the write has finished.
 * Phones let an app finish its work.
 */
export function keepPageFor(_write: Promise<unknown>): void {}
