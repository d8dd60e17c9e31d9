/** Phones have no packages for calls yet. */
export * from './sfu-media.missing';
