/**
 * In the browser, importing this module fetches the app's code that the first page doesn't need, as
 * one file. `plugins/late-file.cjs` puts that code there. On phones it does nothing.
 */
export {};
