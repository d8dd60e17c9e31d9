/**
 * Forgets the files that the user has chosen in a browser. Does nothing on phones: there the app
 * only has copies of chosen files, and `removeChosenCopy` deletes them.
 */
export function forgetPickedFiles(): void {}

/**
 * Whether the user has chosen the file in a browser, where it exists only until the page is closed.
 */
export const isPicked = (_uri: string): boolean => false;
