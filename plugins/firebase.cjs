// Pushes need a Firebase project: its file lies at firebase/google-services.json and isn't part of the
// code. Without it the app is built without pushes.
const { existsSync } = require('node:fs');
const { join } = require('node:path');

const FILE = './firebase/google-services.json';

module.exports = (config) => {
  if (!existsSync(join(__dirname, '..', FILE))) return config;
  // Expo does the rest. The package's own plugin would also ask for an iPhone's file, and end its build.
  config.android = { ...config.android, googleServicesFile: FILE };
  return config;
};
