// Gradle takes over the script of the last build when no source has changed, and with it the settings
// that are written into it.
const { withAppBuildGradle } = require('expo/config-plugins');

module.exports = (config) =>
  withAppBuildGradle(config, (file) => {
    file.modResults.contents += `
tasks.matching { it.name.startsWith('createBundle') }.configureEach {
    inputs.property('settings', System.getenv().findAll { it.key.startsWith('EXPO_PUBLIC_') })
}
`;
    return file;
  });
