import type * as Phones from './was-reloaded';

/** Nobody closes a phone without a screen. */
export const wasReloaded: typeof Phones.wasReloaded = true;
