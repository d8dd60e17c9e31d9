/**
 * Forgets the files that the user has chosen in a browser. Does nothing on phones, where
 * `removeChosenCopy` deletes the copies of chosen files.
 */
export function forgetPickedFiles(): void {}

/**
 * Whether the user has chosen the file in a browser, where it exists only until the page is closed.
 */
export const isPicked = (_uri: string): boolean => false;
