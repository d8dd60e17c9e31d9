/**
 * Whoever imports this has all at hand that comes late. In the browser that is a file, which
 * `plugins/late-file.cjs` fills: this module is merely its name.
 */
export {};
