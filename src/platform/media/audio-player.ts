import { createAudioPlayer as createNativePlayer } from 'expo-audio';
import { logFailure } from '@/lib/errors';
import { arrangeSound, endPlayer, pausePlayer, startPlayer } from './sound-mode';

export interface AudioStatus {
  /** Seconds. */
  currentTime: number;
  state: 'loading' | 'playing' | 'paused' | 'finished';
}

export interface AudioPlayer {
  /** Goes on where it stood. What is finished wants `seekTo(0)` before. */
  play(): void;
  pause(): void;
  seekTo(seconds: number): Promise<void>;
  /** Called on each change and about ten times a second while playing. */
  onStatus(listener: (status: AudioStatus) => void): () => void;
  release(): void;
}

/** Plays a file once, also when the phone is muted. What can't be played ends as "paused". */
export function createAudioPlayer(uri: string): AudioPlayer {
  // Else an iPhone turns off all sound at the end, also that of a call.
  const player = createNativePlayer(uri, { updateInterval: 100, keepAudioSessionActive: true });
  let isWanted = false;

  return {
    play() {
      isWanted = true;
      // A call may have rung since the last time, and a silent phone then plays nothing.
      arrangeSound('listening')
        .catch(logFailure('[audio] 设置播放模式失败:'))
        .then(() => isWanted && startPlayer(player))
        .catch(logFailure('[audio] 播放失败:'));
    },
    pause() {
      isWanted = false;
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
      pausePlayer(player);
      endPlayer(player);
    },
  };
}
