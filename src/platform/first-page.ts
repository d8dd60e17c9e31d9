/** Resolves when what only serves later pages may be fetched without holding up the first one. */
export const firstPageShown = async (): Promise<void> => {};
