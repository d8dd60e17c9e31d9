// This file of the package has no types of its own, but it exports the same as the whole package.
declare module '@zip.js/zip.js/lib/zip-no-worker-inflate.js' {
  export * from '@zip.js/zip.js';
}
