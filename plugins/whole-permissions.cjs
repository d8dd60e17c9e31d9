// Removes the limit that the screen capture package sets for reading photos. It would also apply to
// the app, which couldn't read photos from Android 14 on.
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
