// On Android, the package that rings at the ringer's volume looks for the sound in the file
// `incallmanager_ringtone`. Without that file, calls would ring with the phone's own ringtone.
const { copyFileSync, mkdirSync } = require('node:fs');
const { join } = require('node:path');
const { withDangerousMod } = require('expo/config-plugins');

module.exports = (config) =>
  withDangerousMod(config, [
    'android',
    (file) => {
      const { projectRoot, platformProjectRoot } = file.modRequest;
      const folder = join(platformProjectRoot, 'app/src/main/res/raw');
      mkdirSync(folder, { recursive: true });
      const sound = join(projectRoot, 'src/assets/sounds/ringtone.wav');
      copyFileSync(sound, join(folder, 'incallmanager_ringtone.wav'));
      return file;
    },
  ]);
