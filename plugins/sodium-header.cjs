// Copies a header that the iPhone build of libsodium needs. `npm ci` deletes the copy, and
// CocoaPods doesn't repeat the package's own script, which would make a new one.
const { CodeGenerator, withPodfile } = require('expo/config-plugins');

const newSrc = `
    sodium = installer.sandbox.pod_dir('QuickCrypto') + 'ios/libsodium-stable'
    header = sodium + 'builds/msvc/version.h'
    FileUtils.cp(header, sodium + 'src/libsodium/include/sodium') if header.exist?
`;

module.exports = (config) =>
  withPodfile(config, (file) => {
    const src = file.modResults.contents;
    const place = {
      tag: 'sodium-header',
      anchor: /post_install do \|installer\|/,
      offset: 1,
      comment: '#',
    };
    file.modResults.contents = CodeGenerator.mergeContents({ src, newSrc, ...place }).contents;
    return file;
  });
