import { AudioModule, type RecordingOptions, RecordingPresets } from 'expo-audio';
import { Platform } from 'react-native';
import { arrangeSound } from './sound-mode';

export interface AudioRecorder {
  /** Begins, or goes on after `pause`. */
  record(): void;
  pause(): void;
  /** Ends for good, frees the microphone and tells the file. Works in every state. */
  stop(): Promise<string | null>;
  /** Loudness now in decibels, 0 being the loudest; `null` where it isn't measured. */
  level(): number | null;
  /** The file being written. Playable while paused if it is "adts". */
  readonly uri: string | null;
}

/** AAC, in MP4 or in a stream that can be played unfinished, which only Android writes. */
export type RecordingFormat = 'adts' | 'mp4';

/** A hidden page goes on. */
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

/** Before somebody records: later there may be no connection to fetch it. Phones have all of it. */
export function prefetchRecorder(): void {}

/** Takes the microphone. Fails where it may not be used, or where the browser can't write AAC. */
export async function prepareRecorder(format: RecordingFormat): Promise<AudioRecorder> {
  await arrangeSound('recording');
  const { ios, android, ...options } = OPTIONS[format];
  // Made directly, it knows only those of its own system, and not by that name.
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
        // An iPhone would begin again with one that was only prepared.
        recorder.release();
        // Later sounds would come from an iPhone's earpiece.
        await arrangeSound('recorded');
      }
    },
    level: () => recorder.getStatus().metering ?? null,
    get uri() {
      return recorder.uri;
    },
  };
}
