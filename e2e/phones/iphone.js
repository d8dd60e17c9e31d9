import { emit, quiet, waysToHost } from './stand-in.js';

const LIBRARY = 'file:///var/mobile/Media/DCIM/100APPLE';

/** What iPhones do in their own way. */
export function createIphone(ports) {
  const { call, later } = ports;
  const { cover, fromHost, slow } = waysToHost(ports);

  // Since iOS 18, apps can't always open the library's files by their addresses. Here they never
  // can, so they need a copy. The addresses of films end in a note about the film.
  const film = { id: '2/L0/001', uri: 'ph://2/L0/001', localUri: `${LIBRARY}/IMG_2.MOV#YnBsaXN0` };
  const photo = { id: '1/L0/001', uri: 'ph://1/L0/001', localUri: `${LIBRARY}/IMG_1.HEIC` };
  class Asset {
    constructor(uri) {
      this.asset = uri === film.uri ? film : photo;
    }
    getMediaType = slow(() => (this.asset === film ? 'video' : 'image'));
    getModificationTime = slow(() => 0);
    getUri = slow(() => this.asset.localUri);
  }

  return {
    film,
    photo,
    document: 'file:///storage/map%3A1',
    readFrame: fromHost('readFilm'),
    tellPress: (notification) =>
      emit('app.notifee.notification-event-background', {
        type: 1,
        detail: { notification, pressAction: { id: 'default' } },
      }),
    nativeModules: {
      AppState: quiet({
        // The app becomes active only after its code has started.
        getConstants() {
          later(() => cover(false));
          return { initialAppState: 'inactive' };
        },
      }),
    },
    expoModules: {
      ExpoDevice: { osName: 'iOS', osVersion: '26.1', modelName: 'Test' },
      ExpoGlassEffect: { isLiquidGlassAvailable: true, isGlassEffectAPIAvailable: true },
      ExpoMediaLibraryNext: { Asset, Album: Object, Query: Object },
      ExponentFileSystem: {
        copyAsync: slow(({ from, to }) =>
          call('copy', from.replace('ph://', 'file:///storage/'), to),
        ),
      },
    },
  };
}
