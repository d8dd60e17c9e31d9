// An iPhone would keep the pages behind links on its disk, readable, also after the identity that sent
// them was removed. Android's part is in `lost-lines.cjs`.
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
