/**
 * Tells the native side for which account it may show pushes, or that nobody is signed in. Does
 * nothing as long as the app has no native side of its own.
 */
export function setPushAccountContext(_accountTag: string | null, _isSignedIn: boolean): void {}
