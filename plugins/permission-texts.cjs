// Translations of the reasons why the app asks for the camera and other permissions on iPhones.
// Arabic is missing: with it, the system would also mirror its own bars, but the app's pages aren't
// mirrored.
const texts = require('./permission-texts.json');

module.exports = (config) => {
  // Android gets a file for each language too. Release builds may fail if the app's name is missing
  // there.
  const android = { app_name: config.name };
  const locales = Object.entries(texts).map(([code, ios]) => [code, { ios, android }]);
  return { ...config, locales: Object.fromEntries(locales) };
};
