// A package that asks for less than the app also limits the app: with the limits of the screen capture,
// photos would stay out of reach from Android 14 on.
const { AndroidConfig, withAndroidManifest } = require('expo/config-plugins');

const NEEDED = ['READ_MEDIA_IMAGES'].map((name) => `android.permission.${name}`);

module.exports = (config) =>
  withAndroidManifest(config, (file) => {
    file.modResults = AndroidConfig.Manifest.ensureToolsAvailable(file.modResults);
    for (const { $: permission } of file.modResults.manifest['uses-permission'] ?? []) {
      if (NEEDED.includes(permission['android:name']))
        permission['tools:remove'] = 'android:maxSdkVersion';
    }
    return file;
  });
