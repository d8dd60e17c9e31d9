// The package has no types for this file, which exports only a part of the whole package.
declare module '@zip.js/zip.js/lib/zip-no-worker-inflate.js' {
  export * from '@zip.js/zip.js';
}
