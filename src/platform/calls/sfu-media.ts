/** Throws where media are missing. Loading this module never does. */
export function registerMediaGlobals(): void {
  throw new Error('This build has no packages for calls.');
}
