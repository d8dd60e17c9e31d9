import { logFailure } from '@/lib/errors';
import type * as Phones from './audio-player';
import { playableAddress } from './playable-address.web';

const UPDATE_MS = 100;
const CHANGES = ['loadeddata', 'play', 'pause', 'ended', 'seeked', 'error'];

export const createAudioPlayer: typeof Phones.createAudioPlayer = (uri) => {
  const { address, forget } = playableAddress(uri);
  const audio = new Audio(address);
  const listeners = new Set<(status: Phones.AudioStatus) => void>();

  function report(): void {
    const status = { currentTime: audio.currentTime, state: stateOf(audio) };
    for (const listener of listeners) listener(status);
  }
  for (const change of CHANGES) audio.addEventListener(change, report);
  const timer = setInterval(() => {
    if (!audio.paused) report();
  }, UPDATE_MS);

  return {
    play() {
      audio.play().catch((error) => {
        // Pausing before the first sound ends the attempt, which is no failure.
        if (error.name !== 'AbortError') logFailure('[audio] 播放失败:')(error);
      });
    },
    pause: () => audio.pause(),
    async seekTo(seconds) {
      audio.currentTime = seconds;
    },
    onStatus(listener) {
      const own: typeof listener = (status) => listener(status);
      listeners.add(own);
      return () => {
        listeners.delete(own);
      };
    },
    release() {
      clearInterval(timer);
      listeners.clear();
      audio.pause();
      audio.removeAttribute('src');
      forget();
    },
  };
};

function stateOf(audio: HTMLAudioElement): Phones.AudioStatus['state'] {
  if (audio.ended) return 'finished';
  if (audio.error) return 'paused';
  if (!audio.paused) return 'playing';
  return audio.readyState < audio.HAVE_CURRENT_DATA ? 'loading' : 'paused';
}
