// Its own types are those of the whole package.
declare module '@zip.js/zip.js/lib/zip-no-worker-inflate.js' {
  export * from '@zip.js/zip.js';
}
