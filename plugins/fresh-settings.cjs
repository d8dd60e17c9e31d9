// If no source file has changed, Gradle packs the JavaScript of the last build into the app, with
// that build's settings. With this plugin, Gradle also makes it again if the settings have changed.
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
