// Android rings with the volume of its ringer only through a package that looks for the sound by this
// name. Without it, calls would ring like the phone's own.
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
