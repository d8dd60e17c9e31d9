// Lets Android 12 and 13 remove the splash screen by themselves. The package for splash screens
// promises them that the app will do it, but gives up if the user leaves the app while it starts.
// The splash screen would then cover the app until the app is closed.
const { CodeGenerator, withMainActivity } = require('expo/config-plugins');

const newSrc = `
    if (Build.VERSION.SDK_INT in Build.VERSION_CODES.S..Build.VERSION_CODES.TIRAMISU) {
      splashScreen.clearOnExitAnimationListener()
    }
`;

module.exports = (config) =>
  withMainActivity(config, (file) => {
    const src = file.modResults.contents;
    const place = {
      tag: 'stuck-splash',
      anchor: /super\.onCreate\(null\)/,
      offset: 1,
      comment: '//',
    };
    file.modResults.contents = CodeGenerator.mergeContents({ src, newSrc, ...place }).contents;
    return file;
  });
