import ringbackSound from '@/assets/sounds/ringback.wav';
import ringtoneSound from '@/assets/sounds/ringtone.wav';
import type * as Phones from './call-native';
import { RING_PULSES } from './ring-pulses';

/** Browsers have no service that keeps a page alive: it lives as long as its tab. */
export const callService: typeof Phones.callService = null;

export const ringtone: typeof Phones.ringtone = {
  async start({ sound, vibrate }) {
    if (vibrate) shake(RING_PULSES);
    if (sound) await ringtonePlayer.start();
  },
  async stop() {
    shake(0);
    ringtonePlayer.stop();
  },
};

/** `setSpeaker` does nothing, because a page can't choose between earpiece and loudspeaker. */
export const ringback: typeof Phones.ringback = {
  start: () => ringbackPlayer.start(),
  setSpeaker: async () => {},
  async stop() {
    ringbackPlayer.stop();
  },
};

const ringtonePlayer = createLoop(ringtoneSound);
const ringbackPlayer = createLoop(ringbackSound);

function shake(pattern: VibratePattern): void {
  // Until the user has touched the page, the browser refuses to vibrate and logs an error.
  const isRefused = navigator.userActivation?.hasBeenActive === false;
  // Some browsers lack `vibrate`, such as Safari.
  if (!isRefused) navigator.vibrate?.(pattern);
}

function createLoop(sound: number | string) {
  const player = new Audio();
  player.loop = true;
  // Safari plays only an audio element that was loaded during a click, and calls come without one.
  const prepare = () => player.paused && player.load();
  document.addEventListener('click', prepare, { capture: true, once: true });

  return {
    /**
     * Plays the ringtone or the ringback tone in a loop. Rejects if the browser wants the user to
     * touch the page first.
     */
    async start(): Promise<void> {
      player.src = String(sound);
      await player.play().catch((error) => {
        // `play` also rejects if the sound is stopped before it begins. That is no failure.
        if (error.name !== 'AbortError') throw error;
      });
    },
    stop(): void {
      player.pause();
      // In Safari, the play key of headphones starts a paused sound again, but not a removed one.
      player.removeAttribute('src');
      player.load();
    },
  };
}
