import { AudioModule, type RecordingOptions, RecordingPresets } from 'expo-audio';
import { Platform } from 'react-native';
import { arrangeSound } from './sound-mode';

export interface AudioRecorder {
  /** Begins to record, or continues after `pause`. */
  record(): void;
  pause(): void;
  /**
   * Ends the recording, releases the microphone and resolves to the file's address. Works in every
   * state.
   */
  stop(): Promise<string | null>;
  /** The current loudness in decibels, where 0 is the loudest. `null` where it isn't measured. */
  level(): number | null;
  /** The file that is being written. An "adts" file can be played while the recording is paused. */
  readonly uri: string | null;
}

/**
 * Both formats hold AAC. An "adts" file can be played before it is finished, but only Android
 * writes one.
 */
export type RecordingFormat = 'adts' | 'mp4';

/**
 * Whether recording continues while the app is in the background. On phones it doesn't, but in a
 * hidden page of the browser it does.
 */
export const RECORDS_IN_BACKGROUND: boolean = false;

const MP4: RecordingOptions = { ...RecordingPresets.HIGH_QUALITY, isMeteringEnabled: true };

const OPTIONS: Record<RecordingFormat, RecordingOptions> = {
  mp4: MP4,
  adts: {
    ...MP4,
    extension: '.aac',
    android: { outputFormat: 'aac_adts', audioEncoder: 'aac' },
  },
};

/**
 * Fetches the encoder before the user records, because later there may be no connection. Phones
 * have it built in.
 */
export function prefetchRecorder(): void {}

/** Opens the microphone. Rejects if that fails, or if a browser can't load the encoder. */
export async function prepareRecorder(format: RecordingFormat): Promise<AudioRecorder> {
  await arrangeSound('recording');
  const { ios, android, ...options } = OPTIONS[format];
  // `AudioModule.AudioRecorder` expects the options of the current system at the top level, not
  // under `ios` or `android`.
  const own = Platform.OS === 'ios' ? ios : android;
  const recorder = new AudioModule.AudioRecorder({ ...options, ...own });
  try {
    await recorder.prepareToRecordAsync();
  } catch (error) {
    await arrangeSound('recorded');
    throw error;
  }
  return {
    record: () => recorder.record(),
    pause: () => recorder.pause(),
    async stop() {
      try {
        await recorder.stop();
        return recorder.uri;
      } finally {
        // Otherwise an iPhone may start this recorder by itself during a later recording, if it was
        // prepared but never used.
        recorder.release();
        // Without this, an iPhone would keep other apps' music paused and receive calls without a
        // ringtone.
        await arrangeSound('recorded');
      }
    },
    level: () => recorder.getStatus().metering ?? null,
    get uri() {
      return recorder.uri;
    },
  };
}
