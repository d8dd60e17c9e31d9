// Pushes need a Firebase project: its file lies at firebase/google-services.json and isn't part of the
// code. Without it the app is built without pushes.
const { existsSync } = require('node:fs');
const { join } = require('node:path');
const { withPlugins } = require('expo/config-plugins');

const FILE = './firebase/google-services.json';

module.exports = (config) => {
  if (!existsSync(join(__dirname, '..', FILE))) return config;
  config.android = { ...config.android, googleServicesFile: FILE };
  return withPlugins(config, ['@react-native-firebase/app']);
};
