/** The page was loaded anew, which is no way to close it. Phones have nothing like it. */
export const wasReloaded: boolean = false;
