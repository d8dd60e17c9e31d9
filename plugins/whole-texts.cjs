// React Native measures texts by the widths of their letters. Since Android 15, phones also count
// what a letter such as "f" draws beyond its own width, so the last word of a text could move to a
// line for which there is no room. This setting makes phones break lines as React Native expects.
const { AndroidConfig, withAndroidStyles } = require('expo/config-plugins');

module.exports = (config) =>
  withAndroidStyles(config, (file) => {
    file.modResults = AndroidConfig.Styles.assignStylesValue(file.modResults, {
      add: true,
      parent: AndroidConfig.Styles.getAppThemeGroup(),
      name: 'android:useBoundsForWidth',
      targetApi: '35',
      value: 'false',
    });
    return file;
  });
