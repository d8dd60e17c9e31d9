import { createAudioPlayer as createNativePlayer } from 'expo-audio';
import { logFailure } from '@/lib/errors';
import { keepAwake } from '@/platform/keep-awake';
import { arrangeSound, endPlayer, pausePlayer, startPlayer } from './sound-mode';

export interface AudioStatus {
  /** In seconds. */
  currentTime: number;
  state: 'loading' | 'playing' | 'paused' | 'finished';
}

export interface AudioPlayer {
  /** Continues where it was paused. After the end, call `seekTo(0)` first. */
  play(): void;
  pause(): void;
  seekTo(seconds: number): Promise<void>;
  /** Called on each change, and about ten times a second while playing. */
  onStatus(listener: (status: AudioStatus) => void): () => void;
  release(): void;
}

/** The players whose sound can be heard now. */
const audible = new Set<object>();
let letScreenTurnOff: (() => void) | undefined;

/**
 * Keeps the screen on until the last player falls silent. Most phones would turn it off after 30
 * seconds without a touch, and that pauses the sound.
 */
function noteSound(player: object, isAudible: boolean): void {
  if (isAudible) audible.add(player);
  else audible.delete(player);
  if (audible.size > 0) letScreenTurnOff ??= keepAwake('listening');
  else {
    letScreenTurnOff?.();
    letScreenTurnOff = undefined;
  }
}

/**
 * Plays a file once, even if the phone is muted. If the file can't be played, the state becomes
 * "paused".
 */
export function createAudioPlayer(uri: string): AudioPlayer {
  // Without `keepAudioSessionActive`, an iPhone turns off all sound when the file ends or is
  // paused, even that of a call.
  const player = createNativePlayer(uri, { updateInterval: 100, keepAudioSessionActive: true });
  let isWanted = false;
  // The phone also pauses and continues the sound by itself, for example when somebody calls. A
  // report that arrives after `pause` may be older than that.
  player.addListener('playbackStatusUpdate', ({ playing }) =>
    noteSound(player, isWanted && playing),
  );

  return {
    play() {
      isWanted = true;
      // A call may have changed the sound mode since the file last played. A muted phone would then
      // play nothing.
      arrangeSound('listening')
        .catch(logFailure('[audio] 设置播放模式失败:'))
        .then(() => isWanted && startPlayer(player))
        .catch(logFailure('[audio] 播放失败:'));
    },
    pause() {
      isWanted = false;
      noteSound(player, false);
      pausePlayer(player);
    },
    seekTo: (seconds) => player.seekTo(seconds),
    onStatus(listener) {
      const subscription = player.addListener('playbackStatusUpdate', (status) => {
        const { currentTime, isLoaded, didJustFinish, playing } = status;
        const state = playing ? 'playing' : isLoaded || status.error ? 'paused' : 'loading';
        listener({ currentTime, state: didJustFinish ? 'finished' : state });
      });
      return () => subscription.remove();
    },
    release() {
      isWanted = false;
      noteSound(player, false);
      pausePlayer(player);
      endPlayer(player);
    },
  };
}
