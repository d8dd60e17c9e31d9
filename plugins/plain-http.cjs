// Allows unencrypted HTTP, which phones otherwise refuse. Relays name a store by host and port, and
// any port except 443 means HTTP without TLS. Android's debug builds always allow it, so a mistake
// here would first appear in a release.
const { AndroidConfig, withAndroidManifest, withInfoPlist } = require('expo/config-plugins');

module.exports = (config) =>
  withInfoPlist(
    withAndroidManifest(config, (file) => {
      const app = AndroidConfig.Manifest.getMainApplicationOrThrow(file.modResults);
      app.$['android:usesCleartextTraffic'] = 'true';
      return file;
    }),
    (file) => {
      // The whole entry is replaced, because iPhones ignore this setting if there is also an
      // exception for local networks.
      file.modResults.NSAppTransportSecurity = { NSAllowsArbitraryLoads: true };
      return file;
    },
  );
