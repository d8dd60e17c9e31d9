// Pushes need a Firebase project. Its file firebase/google-services.json isn't part of the
// repository. Without the file, the app is built without pushes.
const { existsSync } = require('node:fs');
const { join } = require('node:path');

const FILE = './firebase/google-services.json';

module.exports = (config) => {
  if (!existsSync(join(__dirname, '..', FILE))) return config;
  // With this setting, Expo adds what else the build needs. The Firebase package's own plugin would
  // also require Firebase's file for iPhones, and fail the build without it.
  config.android = { ...config.android, googleServicesFile: FILE };
  return config;
};
