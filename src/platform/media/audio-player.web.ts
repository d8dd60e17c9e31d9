import { logFailure } from '@/lib/errors';
import type * as Phones from './audio-player';
import { playableAddress } from './playable-address.web';

const UPDATE_MS = 100;
const CHANGES = ['loadeddata', 'play', 'pause', 'ended', 'seeked', 'error'];

/**
 * Safari plays only an audio element that was loaded during a click. A voice note may have to be
 * fetched first, so each click prepares an element for later use.
 */
let touched = new Audio();
document.addEventListener('click', () => touched.load(), true);

export const createAudioPlayer: typeof Phones.createAudioPlayer = (uri) => {
  const { address, forget } = playableAddress(uri);
  const audio = touched;
  touched = new Audio();
  audio.src = address;
  const listeners = new Set<(status: Phones.AudioStatus) => void>();

  function tell(state: Phones.AudioStatus['state']): void {
    for (const listener of listeners) listener({ currentTime: audio.currentTime, state });
  }
  const report = () => tell(stateOf(audio));
  for (const change of CHANGES) audio.addEventListener(change, report);
  const timer = setInterval(() => {
    if (!audio.paused) report();
  }, UPDATE_MS);

  return {
    play() {
      audio.play().catch((error) => {
        // `play` also rejects if the sound is paused before it begins. That is no failure.
        if (error.name === 'AbortError') return;
        logFailure('[audio] 播放失败:')(error);
        tell('paused');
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
      // In Safari, the play key of headphones starts a paused sound again, but not a removed one.
      audio.removeAttribute('src');
      audio.load();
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
