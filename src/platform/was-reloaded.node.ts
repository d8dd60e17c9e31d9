import type * as Phones from './was-reloaded';

/** In Node there is no page that a user could close, so each start counts as a reload. */
export const wasReloaded: typeof Phones.wasReloaded = true;
