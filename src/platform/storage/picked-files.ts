/** Phones copy what was chosen, so nothing has to be forgotten. */
export function forgetPickedFiles(): void {}

/** Whether the file is there only until the page is closed. */
export const isPicked = (_uri: string): boolean => false;
