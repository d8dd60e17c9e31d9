import type * as Phones from './sfu-media';

/** Browsers bring their own. */
export const registerMediaGlobals: typeof Phones.registerMediaGlobals = () => {};
