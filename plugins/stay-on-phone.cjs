// Keeps Android from copying the app's data to the cloud or to a new phone. The keys in the secure
// store only work on this phone, and the other data is useless without them. `allowBackup` only
// prevents copies to the cloud.
const { mkdirSync, writeFileSync } = require('node:fs');
const { join } = require('node:path');
const { AndroidConfig, withAndroidManifest, withDangerousMod } = require('expo/config-plugins');

const NAME = 'data_extraction_rules';

const nothing = ['root', 'file', 'database', 'sharedpref', 'external']
  .map((domain) => `<exclude domain="${domain}" path="." />`)
  .join('');
const RULES = `<?xml version="1.0" encoding="utf-8"?>
<data-extraction-rules>
  <cloud-backup>${nothing}</cloud-backup>
  <device-transfer>${nothing}</device-transfer>
</data-extraction-rules>
`;

module.exports = (config) =>
  withDangerousMod(
    withAndroidManifest(config, (file) => {
      const app = AndroidConfig.Manifest.getMainApplicationOrThrow(file.modResults);
      app.$['android:dataExtractionRules'] = `@xml/${NAME}`;
      return file;
    }),
    [
      'android',
      (file) => {
        const folder = join(file.modRequest.platformProjectRoot, 'app/src/main/res/xml');
        mkdirSync(folder, { recursive: true });
        writeFileSync(join(folder, `${NAME}.xml`), RULES);
        return file;
      },
    ],
  );
