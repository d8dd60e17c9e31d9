// Relays name a store by host and port, and any port but 443 means plain http, which phones refuse unless
// the app asks for it. Debug builds always may, so nobody would notice before a release.
const { AndroidConfig, withAndroidManifest, withInfoPlist } = require('expo/config-plugins');

module.exports = (config) =>
  withInfoPlist(
    withAndroidManifest(config, (file) => {
      const app = AndroidConfig.Manifest.getMainApplicationOrThrow(file.modResults);
      app.$['android:usesCleartextTraffic'] = 'true';
      return file;
    }),
    (file) => {
      // Replaced as a whole: beside an exception for local networks, iPhones ignore this one.
      file.modResults.NSAppTransportSecurity = { NSAllowsArbitraryLoads: true };
      return file;
    },
  );
