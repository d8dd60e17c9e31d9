/** Browsers ask whoever closes the page before this is written. Phones let an app end its work. */
export function keepPageFor(_write: Promise<unknown>): void {}
