/**
 * Tells the native side for which account pushes may show, by its tag, or that nobody is signed in.
 * Does nothing while the app has no native side of its own.
 */
export function setPushAccountContext(_accountTag: string | null, _isSignedIn: boolean): void {}
