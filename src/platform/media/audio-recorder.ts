import { AudioModule, type RecordingOptions, RecordingPresets } from 'expo-audio';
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

const MP4: RecordingOptions = { ...RecordingPresets.HIGH_QUALITY, isMeteringEnabled: true };

const OPTIONS: Record<RecordingFormat, RecordingOptions> = {
  mp4: MP4,
  adts: {
    ...MP4,
    extension: '.aac',
    android: { outputFormat: 'aac_adts', audioEncoder: 'aac' },
  },
};

/** Takes the microphone. Fails where it may not be used, or where the browser can't write AAC. */
export async function prepareRecorder(format: RecordingFormat): Promise<AudioRecorder> {
  await arrangeSound('recording');
  const recorder = new AudioModule.AudioRecorder(OPTIONS[format]);
  try {
    await recorder.prepareToRecordAsync(OPTIONS[format]);
  } catch (error) {
    await arrangeSound('listening');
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
        // Later sounds would come from an iPhone's earpiece.
        await arrangeSound('listening');
      }
    },
    level: () => recorder.getStatus().metering ?? null,
    get uri() {
      return recorder.uri;
    },
  };
}
