import { logFailure } from '@/lib/errors';
import { addPickedFile } from '@/platform/storage/file-system.web';
import type * as Phones from './audio-recorder';

const SILENCE_DB = -160;
/** Telling words from silence takes no more. */
const BITS_PER_SECOND = 64_000;

export const RECORDS_IN_BACKGROUND: typeof Phones.RECORDS_IN_BACKGROUND = true;

/** Chromium on Linux has no encoder of its own, and others write Opus, which iPhones don't play. */
export const prepareRecorder: typeof Phones.prepareRecorder = async () => {
  const { BufferTarget, MediaStreamAudioTrackSource, Mp4OutputFormat, Output } =
    await loadEncoder();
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
      // Like a chosen file it is stored nowhere, and forgotten with the identity.
      if (buffer) uri = addPickedFile(new File([buffer], 'voice.m4a', { type: 'audio/mp4' }));
      return uri;
    },
    level: meter.level,
    get uri() {
      return uri;
    },
  };
};

/** For `aac-encoder-base`. */
export const loaded: { mediabunny?: typeof import('mediabunny') } = {};

/** Large, so that nobody waits for it who doesn't record. */
async function loadEncoder() {
  const mediabunny = await import('mediabunny');
  loaded.mediabunny = mediabunny;
  if (!(await mediabunny.canEncodeAudio('aac', { bitrate: BITS_PER_SECOND }))) {
    (await import('@mediabunny/aac-encoder')).registerAacEncoder();
  }
  return mediabunny;
}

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
