/** Phones copy what was chosen, so nothing has to be forgotten. */
export function forgetPickedFiles(): void {}
