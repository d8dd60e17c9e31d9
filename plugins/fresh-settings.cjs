// If no source file has changed, Gradle reuses the script of the last build, which contains that
// build's settings. With this plugin, Gradle builds the script again if the settings have changed.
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
