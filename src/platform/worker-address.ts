/**
 * Has to be a worker's first import. The bundler replaces `import.meta` by this global variable,
 * but defines it only in pages. Some packages read it while they load.
 */
Object.assign(globalThis, { __ExpoImportMetaRegistry: { url: self.location.href } });
