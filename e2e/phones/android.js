import { waysToHost } from './stand-in.js';
import { createTranslator } from './translator.js';

const STORAGE = 'file:///storage/emulated/0';

/** What Android phones do in their own way. */
export function createAndroid(ports) {
  const { fromHost, slow } = waysToHost(ports);

  return {
    // Android's media library doesn't encode paths, even if they contain spaces or "%".
    film: { id: '2', uri: `${STORAGE}/My films/Sea 100% (1).mp4` },
    photo: { id: '1', uri: `${STORAGE}/DCIM/Lake 100%.webp` },
    document: 'content://documents/storage/map%3A1',
    readFrame: fromHost('readFrame'),
    tellPress: (notification) =>
      RN$AppRegistry.startHeadlessTask(1, 'app.notifee.notification-event', {
        ...{ type: 1, headless: true },
        detail: { notification, pressAction: notification.android.pressAction },
      }),
    expoModules: {
      ExpoDevice: { osName: 'Android', osVersion: '15', modelName: 'Test' },
      ExpoTranslateText: createTranslator(slow),
    },
  };
}
