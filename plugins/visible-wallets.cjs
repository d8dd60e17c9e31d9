// Lists the wallet apps' link schemes in Android's manifest. Otherwise the app can't see whether a
// wallet is installed.
const { withAndroidManifest } = require('expo/config-plugins');

module.exports = (config) =>
  withAndroidManifest(config, (file) => {
    const schemes = config.ios?.infoPlist?.LSApplicationQueriesSchemes ?? [];
    const { manifest } = file.modResults;
    manifest.queries ??= [];
    const known = JSON.stringify(manifest.queries);
    const intent = schemes
      .filter((scheme) => !known.includes(`"android:scheme":"${scheme}"`))
      .map((scheme) => ({
        action: [{ $: { 'android:name': 'android.intent.action.VIEW' } }],
        data: [{ $: { 'android:scheme': scheme } }],
      }));
    if (intent.length > 0) manifest.queries.push({ intent });
    return file;
  });
