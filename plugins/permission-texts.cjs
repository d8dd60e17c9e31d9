// iPhones say in their own language why the app asks for the camera and so on. With Arabic among these
// languages the system would also turn its own bars around, which the app's pages don't do.
const texts = require('./permission-texts.json');

module.exports = (config) => {
  // Android gets a file for each of them too, and release builds may refuse one without the app's name.
  const android = { app_name: config.name };
  const locales = Object.entries(texts).map(([code, ios]) => [code, { ios, android }]);
  return { ...config, locales: Object.fromEntries(locales) };
};
