export * from './sfu-media.missing';

/** Nothing is missed before somebody calls. */
export function registerMediaGlobals(): void {}
