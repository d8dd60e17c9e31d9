import { nothing, waysToHost } from './stand-in.js';

const SIZE = { width: 60, height: 40 };

/**
 * Replaces Expo's packages for pictures, videos and sound. Showing or playing a missing file fails,
 * as it does on a phone.
 */
export function mediaModules(ports, SharedObject) {
  const { call, later, system } = ports;
  const { slow } = waysToHost(ports);
  let made = 0;

  /** Saves the bytes as a new file. Each Expo package has a folder of its own. */
  function save(folder, extension, bytes) {
    made += 1;
    const uri = `file:///cache/${folder}/${made}${extension}`;
    call('makeFolder', `file:///cache/${folder}`);
    call('write', uri, bytes);
    return uri;
  }

  class Picture extends SharedObject {
    constructor(bytes) {
      super();
      Object.assign(this, { bytes }, SIZE);
    }
    saveAsync() {
      return slow(() => ({ uri: save('ImageManipulator', '.jpg', this.bytes), ...SIZE }))();
    }
  }
  class Drawing extends SharedObject {
    constructor(source) {
      super();
      this.source = source;
    }
    resize() {}
    renderAsync() {
      const { source } = this;
      return slow(() => new Picture(source.bytes ?? call('readPicture', source)))();
    }
  }

  class VideoPlayer extends SharedObject {
    constructor(source) {
      super();
      this.status = 'loading';
      void this.replaceAsync(source);
    }
    replaceAsync(source) {
      this.source = source;
      return slow(() => source && call('readFilm', source.uri))().then(
        () => this.tell({ status: source ? 'readyToPlay' : 'idle' }),
        (error) => this.tell({ status: 'error', error }),
      );
    }
    tell(change) {
      this.status = change.status;
      this.emit('statusChange', change);
    }
    generateThumbnailsAsync() {
      return slow(() => [new Picture(system.readFrame(this.source.uri))])();
    }
    play() {}
    pause() {}
  }

  class AudioPlayer extends SharedObject {
    constructor(source) {
      super();
      this.source = source;
    }
    play() {
      const { uri = '' } = this.source ?? {};
      // An iPhone's ringtone is a sound like any other.
      if (uri.endsWith('/ringtone.wav')) ports.isRinging = true;
      // A missing file can't be played. The app's own sounds have no "file:///" address, and are
      // never missing.
      const isLoaded = !uri.startsWith('file:///') || call('info', uri).exists;
      const status = { isLoaded, playing: isLoaded, currentTime: 0 };
      later(() => this.emit('playbackStatusUpdate', status));
    }
    pause() {}
    remove() {}
  }
  class AudioRecorder extends SharedObject {
    constructor({ extension }) {
      super();
      Object.assign(this, { extension, uri: '' });
    }
    prepareToRecordAsync() {
      return slow(() => {
        this.uri = save('Audio', this.extension, call('recording'));
      })();
    }
    record() {
      if (!this.uri) throw new Error('Not prepared');
    }
    pause() {}
    stop() {
      return slow(nothing)();
    }
    getStatus() {
      return { metering: -20 };
    }
  }

  const LIBRARY = [
    { ...system.film, mediaType: 'video', duration: 1883, modificationTime: 2 },
    { ...system.photo, mediaType: 'photo', duration: 0, modificationTime: 1 },
  ].map((asset) => ({ ...asset, ...SIZE, filename: asset.uri, creationTime: 0 }));
  const allowed = slow(() => ({ granted: true, canAskAgain: true, status: 'granted' }));
  const names = (...all) => Object.fromEntries(all.map((name) => [name, name]));

  return {
    ExpoImageManipulator: { Context: Drawing, manipulate: (source) => new Drawing(source) },
    ExpoVideo: { VideoPlayer },
    ExpoAudio: { AudioPlayer, AudioRecorder, setAudioModeAsync: slow(nothing) },
    ExpoMediaLibrary: {
      MediaType: names('photo', 'video'),
      SortBy: names('creationTime', 'modificationTime'),
      getPermissionsAsync: allowed,
      requestPermissionsAsync: allowed,
      getAlbumsAsync: slow(() => []),
      getAssetsAsync: slow(({ mediaType }) => {
        const assets = LIBRARY.filter((asset) => mediaType.includes(asset.mediaType));
        return { assets, endCursor: '2', hasNextPage: false, totalCount: assets.length };
      }),
      getAssetInfoAsync: slow((id) => LIBRARY.find((asset) => asset.id === id)),
    },
    ExpoDocumentPicker: {
      getDocumentAsync: slow(() => ({
        canceled: false,
        assets: [{ uri: system.document, name: 'Map 1.txt', size: 11 }],
      })),
    },
  };
}
