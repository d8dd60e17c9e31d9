// Since Android 14, the system shows a notice after each screenshot if the app listens for
// screenshots, and users would think that others are told. The package that hides the app in the
// task switcher always listens, so this plugin disables its listener.
const { CodeGenerator, withMainActivity } = require('expo/config-plugins');

const newSrc = `
  override fun registerScreenCaptureCallback(
    executor: java.util.concurrent.Executor,
    callback: android.app.Activity.ScreenCaptureCallback
  ) {}

  override fun unregisterScreenCaptureCallback(
    callback: android.app.Activity.ScreenCaptureCallback
  ) {}
`;

module.exports = (config) =>
  withMainActivity(config, (file) => {
    const src = file.modResults.contents;
    const place = {
      tag: 'own-screenshots',
      anchor: /class MainActivity /,
      offset: 1,
      comment: '//',
    };
    file.modResults.contents = CodeGenerator.mergeContents({ src, newSrc, ...place }).contents;
    return file;
  });
