/** Does nothing on phones, which copy chosen files. */
export function forgetPickedFiles(): void {}

/** Whether the file exists only until the page is closed. */
export const isPicked = (_uri: string): boolean => false;
