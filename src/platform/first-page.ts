/** Screens call this when the first page shows its content, so that postponed work can begin. */
export const noteFirstPage = (): void => {};

/**
 * Work that isn't needed for the first page waits for this. In the browser it would delay the first
 * page.
 */
export const firstPageShown = async (): Promise<void> => {};
