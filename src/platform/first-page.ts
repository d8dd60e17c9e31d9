/** To be called once the first page shows what it has to say. */
export const noteFirstPage = (): void => {};

/** What only serves later waits for this: in the browser it would hold up the first page. */
export const firstPageShown = async (): Promise<void> => {};
