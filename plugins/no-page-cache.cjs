// Keeps an iPhone from storing the pages behind links on its disk. They would be unencrypted, and
// remain there even after the identity that sent the links was removed. For Android,
// `lost-lines.cjs` does the same.
const { CodeGenerator, withAppDelegate } = require('expo/config-plugins');

const newSrc = '    URLCache.shared.diskCapacity = 0';

module.exports = (config) =>
  withAppDelegate(config, (file) => {
    const src = file.modResults.contents;
    const place = {
      tag: 'no-page-cache',
      anchor: /let delegate = ReactNativeDelegate\(\)/,
      offset: 0,
      comment: '//',
    };
    file.modResults.contents = CodeGenerator.mergeContents({ src, newSrc, ...place }).contents;
    return file;
  });
