/**
 * In the browser, importing this module fetches most of the app's code that the first page doesn't
 * need, as one file. `plugins/late-file.cjs` puts that code there and names the exceptions. On
 * phones, the import does nothing.
 */
export {};
