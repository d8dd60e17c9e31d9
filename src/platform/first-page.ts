/**
 * The root layout calls this when the first page shows its content. Only browsers postpone work
 * until then, so it does nothing on phones.
 */
export const noteFirstPage = (): void => {};

/**
 * Resolves when the first page is shown. Browsers begin other work only then, so that it doesn't
 * delay the page. Phones needn't wait.
 */
export const firstPageShown = async (): Promise<void> => {};
