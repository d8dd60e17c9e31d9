/**
 * Importing this module loads everything that isn't needed at the start. In the browser this is a
 * separate file, whose content `plugins/late-file.cjs` defines.
 */
export {};
