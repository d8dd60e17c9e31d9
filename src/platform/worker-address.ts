/**
 * For workers, as their first import: the bundler turns `import.meta` into this global, which it
 * defines for pages only, and some packages ask for it while they load.
 */
Object.assign(globalThis, { __ExpoImportMetaRegistry: { url: self.location.href } });
