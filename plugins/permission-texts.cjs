// Translations of the reasons why the app asks for the camera and other permissions on iPhones.
// Arabic is missing: with it, the system would also mirror its own bars, but the app's pages aren't
// mirrored.
const texts = require('./permission-texts.json');

module.exports = (config) => {
  // Android gets a file of texts for each language too. If the app's name is missing in one of
  // them, release builds may fail.
  const android = { app_name: config.name };
  const locales = Object.entries(texts).map(([code, ios]) => [code, { ios, android }]);
  return { ...config, locales: Object.fromEntries(locales) };
};
