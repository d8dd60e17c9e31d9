import { logFailure } from '@/lib/errors';
import { addPickedFile } from '@/platform/storage/file-system.web';
import { BITS_PER_SECOND, getEncoder, prefetchEncoder } from './audio-encoder.web';
import type * as Phones from './audio-recorder';

const SILENCE_DB = -160;

export const RECORDS_IN_BACKGROUND: typeof Phones.RECORDS_IN_BACKGROUND = true;

export const prefetchRecorder: typeof Phones.prefetchRecorder = () => void prefetchEncoder();

/**
 * Records AAC, if necessary with the app's own encoder. The browser's `MediaRecorder` often writes
 * only Opus, which iPhones don't play.
 */
export const prepareRecorder: typeof Phones.prepareRecorder = async () => {
  const { BufferTarget, MediaStreamAudioTrackSource, Mp4OutputFormat, Output } = await getEncoder();
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  const [track] = stream.getAudioTracks() as [MediaStreamAudioTrack];
  const meter = measureLevel(stream);
  const output = new Output({ format: new Mp4OutputFormat(), target: new BufferTarget() });
  const source = new MediaStreamAudioTrackSource(track, { codec: 'aac', bitrate: BITS_PER_SECOND });
  source.errorPromise.catch(logFailure('[voice] 录音编码失败:'));
  output.addAudioTrack(source);
  source.pause();
  let uri: string | null = null;

  function freeMicrophone(): void {
    track.stop();
    meter.end();
  }

  await output.start().catch((error) => {
    freeMicrophone();
    throw error;
  });
  return {
    record: () => source.resume(),
    pause: () => source.pause(),
    async stop() {
      await output.finalize().finally(freeMicrophone);
      const { buffer } = output.target;
      // The recording is treated like a chosen file: it isn't stored, and it is forgotten when the
      // identity changes.
      if (buffer) uri = addPickedFile(new File([buffer], 'voice.m4a', { type: 'audio/mp4' }));
      return uri;
    },
    level: meter.level,
    get uri() {
      return uri;
    },
  };
};

function measureLevel(stream: MediaStream) {
  const context = new AudioContext();
  const analyser = context.createAnalyser();
  context.createMediaStreamSource(stream).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  return {
    level(): number {
      analyser.getFloatTimeDomainData(samples);
      const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length;
      return Math.max(SILENCE_DB, 10 * Math.log10(power));
    },
    end: () => void context.close(),
  };
}
