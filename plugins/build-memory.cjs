// Gives Gradle more memory. With the default, the release build fails while it checks the app's
// many libraries.
const { withGradleProperties } = require('expo/config-plugins');

const KEY = 'org.gradle.jvmargs';

module.exports = (config) =>
  withGradleProperties(config, (file) => {
    file.modResults = [
      ...file.modResults.filter((line) => line.type !== 'property' || line.key !== KEY),
      { type: 'property', key: KEY, value: '-Xmx4096m -XX:MaxMetaspaceSize=1g' },
    ];
    return file;
  });
